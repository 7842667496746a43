using System.Collections.Concurrent;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

/// <summary>Real fingers and whole typed characters, which only SDL itself reports.</summary>
static unsafe class SdlInput
{
    /// <summary>Kind: 0 down, 1 up, 2 move. Places are shares of the window.</summary>
    public static readonly ConcurrentQueue<(int Kind, long Id, float X, float Y)> Fingers = new();
    public static readonly ConcurrentQueue<string> Typed = new();

    [DllImport("SDL2")] static extern void SDL_AddEventWatch(delegate* unmanaged[Cdecl]<void*, byte*, int> watch, void* data);
    [DllImport("SDL2", CharSet = CharSet.Ansi, BestFitMapping = false)] static extern int SDL_SetHint(string name, string value);

    /// <summary>Once, when the window's program object exists.</summary>
    public static void Start()
    {
        NativeLibrary.SetDllImportResolver(typeof(SdlInput).Assembly, static (name, assembly, path) => name != "SDL2" ? 0 : NativeLibrary.Load(
            OperatingSystem.IsWindows() ? "SDL2.dll" : OperatingSystem.IsMacOS() ? "libSDL2-2.0.0.dylib" : "libSDL2-2.0.so.0", assembly, path));
        SDL_SetHint("SDL_TOUCH_MOUSE_EVENTS", "0");        // or each finger is also a mouse
        SDL_AddEventWatch(&Watch, null);
    }

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static int Watch(void* data, byte* e)
    {
        uint type = *(uint*)e;
        if (type is >= 0x700 and <= 0x702) Fingers.Enqueue(((int)type - 0x700, *(long*)(e + 16), *(float*)(e + 24), *(float*)(e + 28)));
        else if (type == 0x303) Typed.Enqueue(Marshal.PtrToStringUTF8((nint)(e + 12))!);
        return 1;
    }
}

using System.Collections.Concurrent;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

enum Pointing { Down, Up, Move, Wheel }

/// <summary>
/// Fingers, the mouse and whole typed characters as SDL itself reports them, each event by itself: a click between two
/// pictures is not lost.
/// </summary>
static unsafe class SdlInput
{
    public const long Mouse = -1;

    /// <summary>Places are pixels for the mouse, shares of the window for fingers; of the wheel Y is the steps.</summary>
    public static readonly ConcurrentQueue<(Pointing Kind, long Id, float X, float Y)> Pointers = new();
    public static readonly ConcurrentQueue<string> Typed = new();

    [DllImport("SDL2")] static extern void SDL_AddEventWatch(delegate* unmanaged[Cdecl]<void*, byte*, int> watch, void* data);
    [DllImport("SDL2", CharSet = CharSet.Ansi, BestFitMapping = false)] static extern int SDL_SetHint(string name, string value);

    // Its file has another name on each system.
    static SdlInput() => NativeLibrary.SetDllImportResolver(typeof(SdlInput).Assembly, static (name, assembly, path) => name != "SDL2" ? 0 : NativeLibrary.Load(
        OperatingSystem.IsWindows() ? "SDL2.dll" : OperatingSystem.IsMacOS() ? "libSDL2-2.0.0.dylib" : "libSDL2-2.0.so.0", assembly, path));

    /// <summary>Whoever asks SDL before there is a window calls this first.</summary>
    public static void FindLibrary() { }

    /// <summary>Once, when the window's program object exists.</summary>
    public static void Start()
    {
        SDL_SetHint("SDL_TOUCH_MOUSE_EVENTS", "0");        // or each finger is also a mouse
        SDL_AddEventWatch(&Watch, null);
    }

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static int Watch(void* data, byte* e)
    {
        uint type = *(uint*)e;
        switch (type)
        {
            case 0x400: Pointers.Enqueue((Pointing.Move, Mouse, *(int*)(e + 20), *(int*)(e + 24))); break;
            case 0x401 or 0x402 when e[16] == 1: Pointers.Enqueue((type == 0x401
                ? Pointing.Down : Pointing.Up, Mouse, *(int*)(e + 20), *(int*)(e + 24))); break;
            case 0x403: Pointers.Enqueue((Pointing.Wheel, Mouse, 0, *(int*)(e + 20))); break;
            case >= 0x700 and <= 0x702: Pointers.Enqueue(((Pointing)(type - 0x700), *(long*)(e + 16), *(float*)(e + 24), *(float*)(e + 28))); break;
            case 0x303: Typed.Enqueue(Marshal.PtrToStringUTF8((nint)(e + 12))!); break;
        }
        return 1;
    }
}

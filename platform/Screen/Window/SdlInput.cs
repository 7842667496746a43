using System.Collections.Concurrent;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

enum PointerKind { Down, Up, Move, Wheel }

/// <summary>
/// Reads touches, the mouse, keys without a name and typed characters directly from SDL.
/// Each event is queued, so that a click between two rendered frames isn't lost.
/// </summary>
static unsafe class SdlInput
{
    public const long Mouse = -1;

    /// <summary>
    /// Positions are pixels for the mouse, and shares of the window for fingers. For
    /// the wheel, Y is the number of steps; a touchpad also sends fractions.
    /// </summary>
    public static readonly ConcurrentQueue<(PointerKind Kind, long Id, float X, float Y)> Pointers = new();
    public static readonly ConcurrentQueue<string> TypedTexts = new();

    /// <summary>
    /// Keys that can't be named after the character that they write, see <see cref="GetKeyByPosition"/>.
    /// </summary>
    public static readonly ConcurrentQueue<(Key Key, bool IsDown)> Keys = new();

    [DllImport("SDL2")]
    static extern void SDL_AddEventWatch(delegate* unmanaged[Cdecl]<void*, byte*, int> watch, void* data);
    [DllImport("SDL2", CharSet = CharSet.Ansi, BestFitMapping = false)]
    static extern int SDL_SetHint(string name, string value);
    [DllImport("SDL2")] static extern void SDL_StartTextInput();
    [DllImport("SDL2")] static extern void SDL_StopTextInput();
    [DllImport("SDL2")] static extern void SDL_SetTextInputRect(int[] place);

    // The library's file has a different name on each system.
    static SdlInput() => NativeLibrary.SetDllImportResolver(typeof(SdlInput).Assembly, static (name, assembly, path) =>
    {
        if (name != "SDL2") return 0;
        string file = "libSDL2-2.0.so.0";
        if (OperatingSystem.IsWindows()) file = "SDL2.dll";
        else if (OperatingSystem.IsMacOS()) file = "libSDL2-2.0.0.dylib";
        return NativeLibrary.Load(file, assembly, path);
    });

    /// <summary>Makes the library available. Needed before SDL is called without a window.</summary>
    public static void FindLibrary() { }

    /// <summary>Starts watching the events. To be called once, after the window object has been created.</summary>
    public static void Start()
    {
        SDL_SetHint("SDL_TOUCH_MOUSE_EVENTS", "0");        // otherwise each finger would also be a mouse
        SDL_AddEventWatch(&Watch, null);
    }

    /// <summary>
    /// Starts text input at this place of the window, next to which the system suggests Chinese characters.
    /// Null stops text input, so that the game gets all keys, whatever the player's input method is.
    /// </summary>
    public static void BeginTextInput(Box? area)
    {
        SDL_StopTextInput();
        if (area is not { } field) return;
        SDL_SetTextInputRect([(int)field.X, (int)field.Y, (int)field.Width, (int)field.Height]);
        SDL_StartTextInput();
    }

    /// <summary>
    /// Returns the key at a position of the keyboard, or null if the key's character names it. The character
    /// doesn't name letter keys on Cyrillic and Greek keyboards, and digit keys on French keyboards.
    /// </summary>
    /// <param name="scancode">SDL's scancode: on an English keyboard, 4 is A and 29 is Z, 30 is 1 and 39 is 0</param>
    internal static Key? GetKeyByPosition(int scancode, int character) => scancode switch
    {
        >= 4 and <= 29 when character is > 127 and < 1 << 30 => Key.A + (scancode - 4),
        >= 30 and <= 39 when character is < '0' or > '9' => scancode == 39 ? Key.D0 : Key.D1 + (scancode - 30),
        _ => null
    };

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static int Watch(void* data, byte* e)
    {
        uint type = *(uint*)e;
        switch (type)
        {
            case 0x400: Pointers.Enqueue((PointerKind.Move, Mouse, *(int*)(e + 20), *(int*)(e + 24))); break;
            case 0x401 or 0x402 when e[16] == 1:
                var kind = type == 0x401 ? PointerKind.Down : PointerKind.Up;
                Pointers.Enqueue((kind, Mouse, *(int*)(e + 20), *(int*)(e + 24)));
                break;
            case 0x403: Pointers.Enqueue((PointerKind.Wheel, Mouse, 0, *(float*)(e + 32))); break;
            case >= 0x700 and <= 0x702:
                Pointers.Enqueue(((PointerKind)(type - 0x700), *(long*)(e + 16), *(float*)(e + 24), *(float*)(e + 28)));
                break;
            case 0x300 or 0x301 when GetKeyByPosition(*(int*)(e + 16), *(int*)(e + 20)) is { } key:
                Keys.Enqueue((key, type == 0x300));
                break;
            case 0x303: TypedTexts.Enqueue(Marshal.PtrToStringUTF8((nint)(e + 12))!); break;
        }
        return 1;
    }
}

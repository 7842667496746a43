using System.Collections.Concurrent;
using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Window;

enum PointerKind { Down, Up, Move, Wheel }

/// <summary>
/// Reads touches, the mouse, typed characters and some keys directly from SDL. Each event is queued, so that a click
/// between two rendered frames isn't lost.
/// </summary>
static unsafe class SdlInput
{
    public const long MouseId = -1;

    /// <summary>
    /// Positions are pixels for the mouse, and shares of the window for fingers. For
    /// the wheel, Y is the number of steps; a touchpad also sends fractions.
    /// </summary>
    public static readonly ConcurrentQueue<(PointerKind Kind, long Id, float X, float Y)> Pointers = new();
    public static readonly ConcurrentQueue<string> TypedTexts = new();

    /// <summary>Letters that the player's input method hasn't turned into characters yet.</summary>
    public static volatile string ComposedText = "";

    /// <summary>
    /// Keys that can't be identified by their characters, see <see cref="GetKeyByPosition"/>.
    /// </summary>
    public static readonly ConcurrentQueue<(Key Key, bool IsDown)> Keys = new();

    [DllImport("SDL2")]
    static extern void SDL_SetEventFilter(delegate* unmanaged[Cdecl]<void*, byte*, int> filter, void* data);
    [DllImport("SDL2", CharSet = CharSet.Ansi, BestFitMapping = false)]
    static extern int SDL_SetHint(string name, string value);
    [DllImport("SDL2")] static extern void SDL_StartTextInput();
    [DllImport("SDL2")] static extern void SDL_StopTextInput();
    [DllImport("SDL2")] static extern void SDL_SetTextInputRect(int[] place);
    [DllImport("SDL2")] static extern int SDL_GetModState();
    [DllImport("SDL2")] static extern void SDL_free(nint text);

    // The library's file has a different name on each system.
    static SdlInput() => NativeLibrary.SetDllImportResolver(typeof(SdlInput).Assembly, static (name, _, _) =>
        name == "SDL2" ? LoadLibrary() : 0);

    /// <summary>
    /// Runs the static constructor, so that .NET finds the library. Call this before using SDL without a window.
    /// </summary>
    public static void FindLibrary() { }

    internal static nint LoadLibrary()
    {
        string file = "libSDL2-2.0.so.0";
        if (OperatingSystem.IsWindows()) file = "SDL2.dll";
        else if (OperatingSystem.IsMacOS()) file = "libSDL2-2.0.0.dylib";
        return NativeLibrary.Load(file, typeof(SdlInput).Assembly, null);
    }

    /// <summary>Changes an option of SDL.</summary>
    public static void SetHint(string name, string value) => SDL_SetHint(name, value);

    /// <summary>Begins to queue events. Call this once, after the window object has been created.</summary>
    public static void Start()
    {
        SDL_SetHint("SDL_IME_SHOW_UI", "1");               // otherwise Windows hides its suggestions for Chinese
        SDL_SetHint("SDL_IME_SUPPORT_EXTENDED_TEXT", "1"); // otherwise composed texts end after ten Chinese characters
        SDL_SetHint("SDL_TOUCH_MOUSE_EVENTS", "0");        // otherwise each finger would also be a mouse
        SDL_SetEventFilter(&Watch, null);
    }

    /// <summary>
    /// Starts text input in an area of the window. The system shows its suggestions for Chinese characters beside this
    /// area. Null stops text input. The game then gets all keys, even if the player uses an input method.
    /// </summary>
    public static void BeginTextInput(Box? area)
    {
        SDL_StopTextInput();
        ComposedText = "";
        if (area is not { } field) return;
        SDL_StartTextInput();                               // before the area, which Windows and macOS would forget
        SDL_SetTextInputRect([(int)field.X, (int)field.Y, (int)field.Width, (int)field.Height]);
    }

    /// <summary>
    /// Returns the key at a position of the keyboard, if it can't be identified by its character: letter keys on
    /// Cyrillic and Greek keyboards, and digit keys on French keyboards. Returns null for all other keys.
    /// </summary>
    /// <param name="scancode">SDL's scancode: on an English keyboard, 4 is A and 29 is Z, 30 is 1 and 39 is 0</param>
    /// <param name="character">from 1 &lt;&lt; 30 on, the number of a key without a character</param>
    internal static Key? GetKeyByPosition(int scancode, int character) => scancode switch
    {
        >= 4 and <= 29 when character is > 127 and < 1 << 30 => Key.A + (scancode - 4),
        >= 30 and <= 39 when character is < '0' or > '9' => scancode == 39 ? Key.D0 : Key.D1 + (scancode - 30),
        _ => null
    };

    /// <summary>Returns whether Ctrl is held without Alt or AltGr, which type letters such as @.</summary>
    /// <param name="modifiers">SDL's modifiers: 0xC0 are the Ctrl keys, 0x300 the Alt keys, 0x4000 is AltGr</param>
    internal static bool IsShortcut(int modifiers) => (modifiers & 0xC0) != 0 && (modifiers & 0x4300) == 0;

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static int Watch(void* data, byte* e)
    {
        // SDL's event types: 0x300 key down, 0x301 key up, 0x302 composed text, 0x303 typed text, 0x305 long composed
        // text, 0x400 mouse motion, 0x401 mouse button down, 0x402 mouse button up, 0x403 mouse wheel, 0x700 to 0x702
        // finger down, up and motion. The offsets are those of SDL's event structs.
        uint type = *(uint*)e;
        // On macOS, the game also gets the keys that the input method uses, such as Enter and Backspace.
        if (type == 0x300 && ComposedText != "") return 0;
        switch (type)
        {
            case 0x302: ComposedText = Marshal.PtrToStringUTF8((nint)(e + 12))!; break;
            case 0x305:
                ComposedText = Marshal.PtrToStringUTF8(*(nint*)(e + 16))!;
                SDL_free(*(nint*)(e + 16));
                return 0;                                  // nothing else may read the text now
            case 0x400: Pointers.Enqueue((PointerKind.Move, MouseId, *(int*)(e + 20), *(int*)(e + 24))); break;
            case 0x401 or 0x402 when e[16] == 1:
                var kind = type == 0x401 ? PointerKind.Down : PointerKind.Up;
                Pointers.Enqueue((kind, MouseId, *(int*)(e + 20), *(int*)(e + 24)));
                break;
            case 0x403: Pointers.Enqueue((PointerKind.Wheel, MouseId, 0, *(float*)(e + 32))); break;
            case >= 0x700 and <= 0x702:
                Pointers.Enqueue(((PointerKind)(type - 0x700), *(long*)(e + 16), *(float*)(e + 24), *(float*)(e + 28)));
                break;
            case 0x300 or 0x301 when GetKeyByPosition(*(int*)(e + 16), *(int*)(e + 20)) is { } key:
                Keys.Enqueue((key, type == 0x300));
                break;
            // Some keyboards also type a letter for a shortcut: "м" for Ctrl+V on Russian ones.
            case 0x303 when ComposedText == "" && IsShortcut(SDL_GetModState()): break;
            case 0x303:
                ComposedText = "";                         // the letters have become characters
                TypedTexts.Enqueue(Marshal.PtrToStringUTF8((nint)(e + 12))!);
                break;
        }
        return 1;
    }
}

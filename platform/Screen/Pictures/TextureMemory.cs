using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using Microsoft.Xna.Framework.Graphics;

namespace Velmora.Screen.Pictures;

/// <summary>
/// Speaks to the driver itself where that saves time. Drawing without a graphics card has a quick road for textures with blue
/// as the first colour alone: a picture of a match takes a third less. And who fills a texture need not wait until the
/// picture before is done.
/// </summary>
static unsafe class TextureMemory
{
    const uint Flat = 0xDE1, Bound = 0x8069, Rgba = 0x1908, Bgra = 0x80E1, Bytes = 0x1401;

    static readonly delegate* unmanaged<uint, int*, void> get = (delegate* unmanaged<uint, int*, void>)Find("glGetIntegerv\0"u8);
    static readonly delegate* unmanaged<uint, int, void> bind = (delegate* unmanaged<uint, int, void>)Find("glBindTexture\0"u8);
    static readonly delegate* unmanaged<uint, int, uint, int, int, int, uint, uint, void*, void> make =
        (delegate* unmanaged<uint, int, uint, int, int, int, uint, uint, void*, void>)Find("glTexImage2D\0"u8);
    static readonly delegate* unmanaged<uint, int, int, int, int, int, uint, uint, void*, void> fill =
        (delegate* unmanaged<uint, int, int, int, int, int, uint, uint, void*, void>)Find("glTexSubImage2D\0"u8);

    static readonly delegate* unmanaged<void> finish = (delegate* unmanaged<void>)Find("glFinish\0"u8);

    // The framework tells nobody by which number the driver knows a texture. Whoever updates it sees at the first picture whether it still keeps it there.
    [UnsafeAccessor(UnsafeAccessorKind.Field, Name = "glTexture")] static extern ref int Id(Texture texture);
    [DllImport("SDL2")] static extern nint SDL_GL_GetProcAddress(byte* name);

    static nint Find(ReadOnlySpan<byte> name)
    {
        fixed (byte* start = name) return SDL_GL_GetProcAddress(start);
    }

    static int Bind(Texture texture)
    {
        int before;
        get(Bound, &before);
        bind(Flat, Id(texture));
        return before;
    }

    /// <summary>The same target, empty and with its colours in the quick order. Who reads it notices nothing.</summary>
    public static RenderTarget2D WithBlueFirst(this RenderTarget2D target)
    {
        Make(target, target.Width, target.Height);
        return target;
    }

    /// <summary>A texture to be filled by <see cref="Fill"/>. It doesn't know its own size: having it made twice would take twice as long.</summary>
    public static Texture2D New(GraphicsDevice device, int width, int height)
    {
        var texture = new Texture2D(device, 1, 1, false, SurfaceFormat.Color);
        Make(texture, width, height);
        return texture;
    }

    /// <summary>Waits until everything is drawn. What no window ever shows, the driver otherwise keeps to do later, without end.</summary>
    public static void Finish() => finish();

    /// <summary>
    /// Without a graphics card textures lie in the program's own memory. The system's C library would keep the holes that large ones
    /// leave, more and more of them; told so, it gives them back at once. But what each picture takes and leaves at the end of the heap it
    /// shall keep: to get that anew for each took a third of the time.
    /// </summary>
    public static void ReturnHoles()
    {
        const int trimFrom = -1, mapFrom = -3, large = 1 << 20;
        if (OperatingSystem.IsLinux() && NativeLibrary.TryLoad("libc.so.6", out nint library) && NativeLibrary.TryGetExport(library, "mallopt", out nint set))
        {
            ((delegate* unmanaged<int, int, int>)set)(mapFrom, large);
            ((delegate* unmanaged<int, int, int>)set)(trimFrom, 64 * large);
        }
    }

    static void Make(Texture texture, int width, int height)
    {
        int before = Bind(texture);
        make(Flat, 0, Rgba, width, height, 0, Bgra, Bytes, null);
        bind(Flat, before);
    }

    /// <param name="pixels">blue first, row by row</param>
    public static void Fill(this Texture2D texture, int x, int y, int width, int height, uint[] pixels)
    {
        int before = Bind(texture);
        fixed (uint* start = pixels) fill(Flat, 0, x, y, width, height, Bgra, Bytes, start);
        bind(Flat, before);
    }
}

using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;
using Microsoft.Xna.Framework.Graphics;

namespace Velmora.Screen.Pictures;

/// <summary>
/// Calls the graphics driver directly, which saves time in two cases. Without a graphics card, textures in
/// BGRA order are drawn faster: a rendered frame in a match takes a third less time. And filling a texture
/// with these methods doesn't wait until the previous frame is done.
/// </summary>
static unsafe class TextureMemory
{
    // GL_TEXTURE_2D, GL_TEXTURE_BINDING_2D, GL_RGBA, GL_BGRA, GL_UNSIGNED_BYTE
    const uint TextureTarget = 0xDE1, BoundTexture = 0x8069, Rgba = 0x1908, Bgra = 0x80E1, Bytes = 0x1401;

    static readonly delegate* unmanaged<uint, int*, void> getInteger =
        (delegate* unmanaged<uint, int*, void>)Find("glGetIntegerv\0"u8);
    static readonly delegate* unmanaged<uint, int, void> bindTexture =
        (delegate* unmanaged<uint, int, void>)Find("glBindTexture\0"u8);
    static readonly delegate* unmanaged<uint, int, uint, int, int, int, uint, uint, void*, void> createTexture =
        (delegate* unmanaged<uint, int, uint, int, int, int, uint, uint, void*, void>)Find("glTexImage2D\0"u8);
    static readonly delegate* unmanaged<uint, int, int, int, int, int, uint, uint, void*, void> fillTexture =
        (delegate* unmanaged<uint, int, int, int, int, int, uint, uint, void*, void>)Find("glTexSubImage2D\0"u8);

    static readonly delegate* unmanaged<void> finish = (delegate* unmanaged<void>)Find("glFinish\0"u8);

    // The framework hides the driver's ID of a texture in this field.
    // If an update of the framework renames the field, the first rendered frame fails.
    [UnsafeAccessor(UnsafeAccessorKind.Field, Name = "glTexture")] static extern ref int Id(Texture texture);
    [DllImport("SDL2")] static extern nint SDL_GL_GetProcAddress(byte* name);

    static nint Find(ReadOnlySpan<byte> name)
    {
        fixed (byte* start = name) return SDL_GL_GetProcAddress(start);
    }

    static int Bind(Texture texture)
    {
        int previousTexture;
        getInteger(BoundTexture, &previousTexture);
        bindTexture(TextureTarget, Id(texture));
        return previousTexture;
    }

    /// <summary>
    /// Gives the target new, empty memory in BGRA order. Code that reads the target needn't know the order.
    /// </summary>
    public static RenderTarget2D UseBgra(this RenderTarget2D target)
    {
        Allocate(target, target.Width, target.Height);
        return target;
    }

    /// <summary>
    /// Creates a texture to be filled by <see cref="Fill"/>. Its <c>Width</c> and
    /// <c>Height</c> stay 1, because setting them would allocate the memory twice.
    /// </summary>
    public static Texture2D CreateTexture(GraphicsDevice device, int width, int height)
    {
        var texture = new Texture2D(device, 1, 1, false, SurfaceFormat.Color);
        Allocate(texture, width, height);
        return texture;
    }

    /// <summary>
    /// Waits until everything is drawn. Without a window that shows the
    /// frames, the driver would otherwise queue more and more of them.
    /// </summary>
    public static void Finish() => finish();

    /// <summary>
    /// Configures how the C library returns memory. Without a graphics card, textures are in the process's own
    /// memory. Large textures would leave more and more gaps, so their memory is returned to the system at once. Free
    /// memory at the end of the heap is kept: requesting it again for each rendered frame took a third of the time.
    /// </summary>
    public static void ConfigureAllocator()
    {
        const int trimThreshold = -1, mapThreshold = -3, megabyte = 1 << 20;
        if (OperatingSystem.IsLinux() && NativeLibrary.TryLoad("libc.so.6", out nint library)
            && NativeLibrary.TryGetExport(library, "mallopt", out nint setOption))
        {
            ((delegate* unmanaged<int, int, int>)setOption)(mapThreshold, megabyte);
            ((delegate* unmanaged<int, int, int>)setOption)(trimThreshold, 64 * megabyte);
        }
    }

    static void Allocate(Texture texture, int width, int height)
    {
        int previousTexture = Bind(texture);
        createTexture(TextureTarget, 0, Rgba, width, height, 0, Bgra, Bytes, null);
        bindTexture(TextureTarget, previousTexture);
    }

    /// <param name="pixels">in BGRA order, row by row</param>
    public static void Fill(this Texture2D texture, int x, int y, int width, int height, uint[] pixels)
    {
        int previousTexture = Bind(texture);
        fixed (uint* start = pixels) fillTexture(TextureTarget, 0, x, y, width, height, Bgra, Bytes, start);
        bindTexture(TextureTarget, previousTexture);
    }
}

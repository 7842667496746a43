using System.Runtime.InteropServices;
using Microsoft.Xna.Framework;
using Microsoft.Xna.Framework.Graphics;
using SkiaSharp;
using Velmora.Screen.Drawing;
using Velmora.Screen.Looks;
using Velmora.Screen.Nodes;
using Velmora.Screen.Pictures;

namespace Velmora.Screen.Window;

/// <summary>
/// The window of the game. It passes touches, keys and time to the app, and draws the app's scenes. With a script, time
/// runs in equal steps, so that every run renders the same frames.
/// </summary>
public sealed class GameWindow : Game
{
    const float ScriptFrameTime = 1 / 60f;

    /// <summary>
    /// Milliseconds between two updates while the window is minimized. A match still sends its inputs in time, and
    /// sounds that call the player back are on time.
    /// </summary>
    const int MinimizedPause = 60;

    /// <summary>Number of rendered frames that the driver may queue if there is no window.</summary>
    const int MaxQueuedFrames = 8;

    [DllImport("SDL2")] static extern nint SDL_GetCurrentVideoDriver();
    [DllImport("SDL2")] static extern void SDL_EnableScreenSaver();
    [DllImport("SDL2")] static extern void SDL_DisableScreenSaver();
    [DllImport("SDL2")] static extern int SDL_SetClipboardText([MarshalAs(UnmanagedType.LPUTF8Str)] string text);
    [DllImport("SDL2")] static extern nint SDL_GetClipboardText();
    [DllImport("SDL2")] static extern void SDL_free(nint text);

    // Runs before the base class starts SDL. Otherwise Windows would enlarge the pictures itself, which blurs them.
    static GameWindow() => SdlInput.SetHint("SDL_WINDOWS_DPI_AWARENESS", "permonitorv2");

    readonly App app;
    readonly ILookRenderer renderer;
    readonly Action onStarted;
    readonly ScriptPlayer? script;
    readonly Point? fixedSize;
    readonly WindowSize? windowSize;
    readonly GraphicsDeviceManager graphics;
    readonly PosixSignalRegistration[] signals;
    readonly Dictionary<long, int> fingers = [];
    Atlas atlas = null!;
    Painter painter = null!;
    RenderTarget2D? renderTarget;
    readonly FrameLimiter frameLimiter = new();
    float drawnScale, secondsSinceSave;
    Task preferencesBackup = Task.CompletedTask;
    int framesSinceResize, offscreenFrames;
    bool isOffscreen;
    IFocus? focusedField;

    /// <param name="onStarted">loads the first scene</param>
    /// <param name="size">
    /// initial size of the window, which the player can change; null for its last size. With a script, frames keep this
    /// size, whatever size the window gets.
    /// </param>
    public GameWindow(App app, string title, ILookRenderer renderer, Action onStarted, ScriptPlayer? script = null,
        (int Width, int Height)? size = null)
    {
        this.app = app;
        this.renderer = renderer;
        this.onStarted = onStarted;
        this.script = script;
        app.Prerenderer.HasWindow = true;
        fixedSize = script != null && size is { } s ? new(s.Width, s.Height) : null;
        windowSize = size == null ? new(app.Preferences) : null;
        var (width, height) = size ?? windowSize!.GetInitialSize();
        graphics = new(this)
        {
            GraphicsProfile = GraphicsProfile.HiDef,
            PreferredDepthStencilFormat = DepthFormat.None,
            PreferredBackBufferWidth = width,
            PreferredBackBufferHeight = height,
            SynchronizeWithVerticalRetrace = script == null
        };
        // Keeps the contents of a frame while parts of it are drawn to a texture.
        graphics.PreparingDeviceSettings += static (_, e) =>
            e.GraphicsDeviceInformation.PresentationParameters.RenderTargetUsage = RenderTargetUsage.PreserveContents;
        IsFixedTimeStep = false;
        IsMouseVisible = true;
        Window.Title = title;
        Window.AllowUserResizing = true;
        SdlInput.Start();
        PosixSignal[] kinds = [PosixSignal.SIGTERM, PosixSignal.SIGINT, PosixSignal.SIGHUP];
        signals = [.. kinds.Select(kind => PosixSignalRegistration.Create(kind, HandleEndSignal))];
        app.Keys.WriteClipboard = static text => SDL_SetClipboardText(text);
        app.Keys.ReadClipboard = GetClipboardText;
        Window.KeyDown += (_, e) =>
        {
            if (script != null) return;
            // After a slow frame, the queue may contain characters that were typed before Enter. They come first.
            if (e.Key == Key.Enter) SendTypedTexts();
            app.Keys.PressKey(e.Key);
        };
        Window.KeyUp += (_, e) => { if (script == null) app.Keys.ReleaseKey(e.Key); };
        Activated += (_, _) => app.IsActive = true;
        Deactivated += (_, _) =>
        {
            app.IsActive = false;
            SdlInput.ComposedText = "";          // the input method may drop its letters without saying so
            app.Stage.ReleaseAll();
            app.Keys.ReleaseAll();
        };
        // Scenes save data when they end, so they must end before the connection is closed.
        Exiting += (_, _) =>
        {
            app.Close();
            app.Scenes.End();
        };
    }

    static string GetClipboardText()
    {
        nint text = SDL_GetClipboardText();
        try { return Marshal.PtrToStringUTF8(text) ?? ""; }
        finally { SDL_free(text); }
    }

    /// <summary>
    /// When the system asks the process to end, closes the game like the window's close button, so that everything is
    /// saved. A second signal ends the process at once.
    /// </summary>
    void HandleEndSignal(PosixSignalContext signal)
    {
        signal.Cancel = !app.IsClosing;
        app.Close();
    }

    protected override void LoadContent()
    {
        TextureMemory.ConfigureAllocator();
        atlas = new(GraphicsDevice);
        painter = new(GraphicsDevice, new LookCache(app.Art, atlas, renderer));
        frameLimiter.FollowDisplay(Window.Handle);
        // The window of the offscreen driver never has the requested size.
        isOffscreen = Marshal.PtrToStringUTF8(SDL_GetCurrentVideoDriver()) == "offscreen";
        if (script != null) script.Finish = TextureMemory.Finish;
        app.Scenes.Changed += () => { if (atlas.IsFull) ClearPictures(); };
        UpdateScale();
        SdlInput.BeginTextInput(null);
        windowSize?.RestoreMaximized(Window.Handle);
        UpdateScreenSaver();
        onStarted();
    }

    /// <summary>
    /// Lets the system turn the display off, except while the player watches a replay or the match of others. The
    /// framework would keep it on until the game is closed.
    /// </summary>
    void UpdateScreenSaver()
    {
        if (app.IsActive && app.Scenes.All.Any(static scene => scene.KeepsDisplayOn)) SDL_DisableScreenSaver();
        else SDL_EnableScreenSaver();
    }

    Point WindowPixels => new(
        GraphicsDevice.PresentationParameters.BackBufferWidth, GraphicsDevice.PresentationParameters.BackBufferHeight);

    /// <summary>Size of the current rendered frame in pixels.</summary>
    Point renderSize;

    /// <summary>
    /// While the player resizes the window, the existing pictures are stretched. They are redrawn in the new size after
    /// this number of rendered frames.
    /// </summary>
    const int RedrawInterval = 12;

    void UpdateScale()
    {
        var size = script?.WindowSize is { } newSize ? new((int)newSize.X, (int)newSize.Y) : fixedSize ?? WindowPixels;
        if (size != renderSize) app.Resize(size.X, size.Y);
        renderSize = size;
        if (drawnScale == app.Stage.PixelsPerUnit)
        {
            framesSinceResize = 0;
            return;
        }
        if (drawnScale != 0)
        {
            framesSinceResize++;
            if (framesSinceResize < RedrawInterval) return;
            ClearPictures();
        }
        drawnScale = app.Stage.PixelsPerUnit;
        framesSinceResize = 0;
    }

    void ClearPictures()
    {
        atlas.Clear();
        painter.ClearPictures();
    }

    protected override void Update(GameTime time)
    {
        UpdateScale();
        HandleInput();
        float seconds = script != null ? ScriptFrameTime : Math.Min((float)time.ElapsedGameTime.TotalSeconds, .1f);
        script?.Update(app, seconds);
        app.Update(seconds);
        secondsSinceSave += seconds;
        if (secondsSinceSave > 1)
        {
            secondsSinceSave = 0;
            windowSize?.Save(Window.Handle, WindowPixels.X, WindowPixels.Y);
            frameLimiter.FollowDisplay(Window.Handle);
            UpdateScreenSaver();
            app.Preferences.Save();
            if (preferencesBackup.IsCompleted) preferencesBackup = Task.Run(app.Preferences.BackUp);
        }
        UpdateTextInput();
        if (app.IsClosing) Exit();
    }

    // Nobody sees a minimized window, so drawing it, or updating it as often as usual, would only waste power.
    protected override bool BeginDraw()
    {
        if (!WindowSize.IsMinimized(Window.Handle)) return base.BeginDraw();
        if (script == null) Thread.Sleep(MinimizedPause);
        return false;
    }

    protected override void EndDraw()
    {
        base.EndDraw();
        if (script is null or { IsPaced: true }) frameLimiter.Wait();
    }

    void SendTypedTexts()
    {
        while (SdlInput.TypedTexts.TryDequeue(out var text)) if (script == null) app.Keys.TypeText(text);
    }

    /// <summary>Starts text input for the field that has the focus, or stops it if no field has the focus.</summary>
    void UpdateTextInput()
    {
        var focus = app.Keys.IsTyping ? app.Stage.Focus : null;
        if (focusedField == focus) return;
        focusedField = focus;
        SdlInput.BeginTextInput(focus?.Node.Bounds is { } field
            ? new(field.Position * app.Stage.PixelsPerUnit, field.Size * app.Stage.PixelsPerUnit)
            : null);
    }

    void HandleInput()
    {
        SendTypedTexts();
        if (app.Keys.IsTyping) app.Stage.Focus!.OnTextComposed(SdlInput.ComposedText);
        while (SdlInput.Keys.TryDequeue(out var keyEvent))
        {
            if (script != null) continue;
            if (keyEvent.IsDown) app.Keys.PressKey(keyEvent.Key);
            else app.Keys.ReleaseKey(keyEvent.Key);
        }
        var size = renderSize;
        while (SdlInput.Pointers.TryDequeue(out var p))
        {
            if (script != null) continue;                  // only the script controls the game
            if (p.Kind == PointerKind.Wheel)
            {
                app.Stage.HandleWheel(p.Y);
                continue;
            }
            bool isMouse = p.Id == SdlInput.MouseId;
            int id = 0;
            if (!isMouse && !fingers.TryGetValue(p.Id, out id))
            {
                id = 1;
                while (fingers.ContainsValue(id)) id++;
                fingers[p.Id] = id;
            }
            var phase = p.Kind switch
            {
                PointerKind.Down => TouchPhase.Down,
                PointerKind.Up => TouchPhase.Up,
                _ => TouchPhase.Move
            };
            app.Stage.HandlePointer(id, phase, isMouse ? new(p.X, p.Y) : new(p.X * size.X, p.Y * size.Y));
            if (!isMouse && p.Kind == PointerKind.Up) fingers.Remove(p.Id);
        }
    }

    protected override void Draw(GameTime time)
    {
        if (script is { NeedsPictures: false }) return;
        var size = renderSize;
        bool drawsOffscreen = script?.ScreenshotFile != null || size != WindowPixels || isOffscreen;
        if (drawsOffscreen)
        {
            if (renderTarget == null || renderTarget.Width != size.X || renderTarget.Height != size.Y)
            {
                renderTarget?.Dispose();
                renderTarget = new RenderTarget2D(GraphicsDevice, size.X, size.Y, false, SurfaceFormat.Color,
                    DepthFormat.None, 0, RenderTargetUsage.PreserveContents).UseBgra();
            }
            GraphicsDevice.SetRenderTarget(renderTarget);
        }
        GraphicsDevice.Clear(Microsoft.Xna.Framework.Color.Black);
        painter.Begin(app.Stage.PixelsPerUnit);
        app.Prerenderer.DrawPending(painter);
        app.Scenes.Draw(painter);
        painter.End();
        if (!drawsOffscreen) return;
        GraphicsDevice.SetRenderTarget(null);
        if (isOffscreen)
        {
            offscreenFrames++;
            if (offscreenFrames % MaxQueuedFrames == 0) TextureMemory.Finish();
        }
        if (script?.ScreenshotFile is { } file)
        {
            SaveScreenshot(file);
            script.ScreenshotFile = null;
        }
    }

    void SaveScreenshot(string file)
    {
        var pixels = new byte[renderTarget!.Width * renderTarget.Height * 4];
        renderTarget.GetData(pixels);
        for (int i = 3; i < pixels.Length; i += 4) pixels[i] = 255;
        var format = new SKImageInfo(renderTarget.Width, renderTarget.Height, SKColorType.Rgba8888, SKAlphaType.Opaque);
        using var image = SKImage.FromPixelCopy(format, pixels);
        using var data = image.Encode(SKEncodedImageFormat.Png, 100);
        Directory.CreateDirectory(Path.GetDirectoryName(Path.GetFullPath(file))!);
        File.WriteAllBytes(file, data.ToArray());
    }

    protected override void Dispose(bool disposing)
    {
        if (disposing)
        {
            Array.ForEach(signals, static signal => signal.Dispose());
            app.Dispose();
            atlas?.Dispose();
            painter?.Dispose();
            renderTarget?.Dispose();
        }
        base.Dispose(disposing);
    }
}

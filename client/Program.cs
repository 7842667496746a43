using DunmoTools;
using Velmora.Client.Gallery;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.History;
using Velmora.Client.Settings;
using Velmora.Screen.Pictures;
using Velmora.Screen.Storage;
using Velmora.Screen.Window;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client;

/// <summary>
/// Starts the client. <see cref="StartOptions"/> contains the command-line options. <see cref="ScriptPlayer"/> and
/// <see cref="ScriptCommands"/> contain the commands for scripts.
/// </summary>
static class Program
{
    /// <summary>The gallery's name for the home screen.</summary>
    const string HomeScreen = "home";

    /// <summary>How long the client waits until the server knows that the player has left their room.</summary>
    static readonly TimeSpan maxExitTime = TimeSpan.FromSeconds(1);

    static int Main(string[] args)
    {
        if (!FatalErrorMessage.HasConsole)
            AppDomain.CurrentDomain.UnhandledException += static (_, unhandled) =>
                FatalErrorMessage.Show(((Exception)unhandled.ExceptionObject).Message);
        try
        {
            var options = StartOptions.Read(args);
            if (options.PreparedArtFolder is { } folder)
                new ArtFiles(DataPath.Combine("art"), folder, DataPath.Combine("heroes")).PrepareAll();
            else Open(options);
            return 0;
        }
        catch (HelpException exception)
        {
            Console.WriteLine(exception.Message);
            return 0;
        }
        catch (UsageException error) { return Fail(error.Message); }
        catch (Exception error) when (ExplainError(error) is { } reason) { return Fail(reason); }
    }

    /// <summary>
    /// Returns a message that helps to solve the problem, or null if there is no such message. Invalid data files can
    /// cause any exception, so they are checked first.
    /// </summary>
    static string? ExplainError(Exception error)
    {
        if (error is TypeInitializationException { InnerException: DirectoryNotFoundException missing })
            return missing.Message;
        if (DataCheck.Run() is { Count: > 0 } dataErrors) return string.Join('\n', dataErrors);
        bool isExplained = error is DataException or IOException or InvalidDataException or FormatException
            or InvalidOperationException;
        return isExplained ? error.Message : null;
    }

    static int Fail(string reason)
    {
        FatalErrorMessage.Show(reason);
        return 1;
    }

    static void Open(StartOptions options)
    {
        GameData.Prepare();
        var script = ReadScript(options);
        var size = ParseSize(options.Size, isScripted: script != null);
        bool isOnline = options.Gallery == null;
        using var log = isOnline ? new DunmoLog() : null;
        ErrorReporter.Report = Log.Error;
        MainLoop.ExceptionHandler = static error => Log.Error(error.ToString());
        // The gallery must not change the player's own preferences.
        var preferences = isOnline ? WindowFiles.OfThisWindow.Preferences()
            : new Preferences(Path.Combine(Path.GetTempPath(), "velmora-gallery.json"));
        using var app = new App(preferences);
        // All responses must arrive on the main thread.
        var loop = MainLoop.Install();
        app.Scheduler.Every(loop, 0, loop.Update);
        if (script != null) ScriptCommands.AddTo(script, app);
        app.Texts.Language = ChooseLanguage(options.Lang, app.Preferences.GetText(LanguageView.LanguageKey));
        LocalizationUtil.Use(app.Texts);
        bool startsMatch = options.Mode != null;
        if (isOnline) SignIn(app, options.Server, startsMatch || !Cloud.Edition.UsePlatformSdk);
        GameScene.CreateNextScene = static () => new MainMenu();
        ReplayDataManager.supportReplay = isOnline && Cloud.Edition.SupportReplay;
        TutorialStarter.IsOffered = Profile.FirstNamePrompt.IsOffered = script == null && !startsMatch;
        // Only panels show a player's data. Looks and single states of a table don't.
        bool showsAccount = options.Gallery is { } galleryName
            && (galleryName is HomeScreen or "ranks" || CreatePanel(galleryName, options.State) != null);
        var sampleAccount = showsAccount ? SampleAccount.Open(app) : null;
        using var window = new GameWindow(app, "Velmora", new LookRenderer(app.Art, app.PuppetFiles), Start, script,
            size);
        window.Run();
        if (isOnline)
        {
            PlayTime.OnApplicationQuit();
            MainLoop.Run(static () => Task.WhenAny(GameLobby.Instance.Exit(), Task.Delay(maxExitTime)));
            Cloud.Close();
        }
        sampleAccount?.Close();

        void Start()
        {
            // Load the data now. If they contain errors, the menu would open, but no match would start.
            _ = GameData.Content;
            app.Scenes.Load(CreateFirstScene(app, options));
        }
    }

    /// <summary>
    /// Returns the script from the command line, or a script that saves a screenshot; null if neither was requested.
    /// </summary>
    static ScriptPlayer? ReadScript(StartOptions options)
    {
        if (options.Script is { } file) return ScriptPlayer.Read(file);
        return options.ShotFile is { } shot ? new("--shot", [$"{options.ShotDelay} shot {shot}", "+0.1 end"]) : null;
    }

    /// <summary>Returns the resolution from a text such as 1920x1080; null for the size of the window.</summary>
    static (int, int)? ParseSize(string? text, bool isScripted)
    {
        if (text == null) return isScripted ? (1280, 720) : null;
        if (text.Split('x') is [var w, var h] && int.TryParse(w, out int width) && int.TryParse(h, out int height))
            return (width, height);
        throw new FormatException("--size must look like 1920x1080");
    }

    /// <summary>
    /// Returns the panel with this name. Null if there is none, or if one state of the screen's table was requested,
    /// which the gallery draws without the panel's code.
    /// </summary>
    static Panel? CreatePanel(string name, string? state) => state != null ? null : Panel.CreateFor(name);

    /// <summary>
    /// Returns the language from the command line; without one, the player's choice or the system's language.
    /// </summary>
    static string ChooseLanguage(string? requested, string chosen)
    {
        if (requested == null) return TextTable.Languages.Contains(chosen) ? chosen : SystemLanguage.Find();
        if (TextTable.Languages.Contains(requested)) return requested;
        throw new FormatException($"--lang must be one of {string.Join(", ", TextTable.Languages)}");
    }

    /// <param name="isAutomatic">whether to sign in with this device's account while the first screens appear</param>
    static void SignIn(App app, string? server, bool isAutomatic)
    {
        ConnectionBanner.ShowIn(app);
        var firstFrameSignal = new TaskCompletionSource();
        app.Scheduler.After(firstFrameSignal, .05f, firstFrameSignal.SetResult);    // the first frame comes first
        Cloud.Open(server == null ? null : ServerAddress.ParseAll(server), firstFrameSignal.Task);
        var secrets = WindowFiles.OfThisWindow.Secrets();
        app.Scheduler.Every(secrets, 1, secrets.Save);                    // saves secrets later if the disk was full
        LoginManager.Instance = new(new(secrets), app.Preferences);
        if (isAutomatic) _ = LoginManager.Instance.Start();
    }

    static Scene CreateFirstScene(App app, StartOptions options) =>
        options.Gallery is { } name ? CreateGalleryScene(app, name, options.State) : CreateMenuScene(app, options);

    /// <summary>Returns the scene for a screen in one of its states, or for a look.</summary>
    internal static Scene CreateGalleryScene(App app, string name, string? state)
    {
        if (name == HomeScreen) return new MainMenu();
        if (name == "crowd") return new CrowdScene();
        if (name == "garden") return GardenVisit.Open(app.Texts.Language);
        if (name == "lessons") return new MenuLessonScene();
        if (name == "ranks") return new RankShowScene();
        if (name == "tutorialeditor") return new TutorialEditorScene();
        if (CreatePanel(name, state) is { } panel) return PanelScene.CreateFor(panel);
        if (app.Screens.Names.Contains(name))
        {
            if (state == null || app.Screens.GetStates(name).Contains(state)) return new GalleryScene(name, state);
            string states = string.Join(", ", app.Screens.GetStates(name));
            throw new InvalidDataException($"{name} has no state \"{state}\". States: {states}");
        }
        var look = name.Contains('/') ? name : "puppets/" + name;
        if (app.PuppetFiles.Exists(look)) return new LookScene(look);
        string screens = string.Join(", ", app.Screens.Names);
        throw new InvalidDataException($"Unknown screen or look: \"{name}\". Screens: {screens}");
    }

    static Scene CreateMenuScene(App app, StartOptions options)
    {
        if (options.Mode is not { } name)
        {
            bool isSecondWindow = options.Script == null && WindowFiles.OfThisWindow.HasOtherWindow;
            return new LoginScene { Notice = isSecondWindow ? "游戏已在另一个窗口打开，这里用的是另一个账号" : null };
        }
        var localModes = Enum.GetValues<MatchModeType>()
            .Where(static mode => MatchMode.Of(mode).Opponents != Opponents.Strangers).ToArray();
        return Enum.TryParse(name, ignoreCase: true, out MatchModeType mode) && localModes.Contains(mode)
            ? LocalMatch.CreateScene(GameData.Heroes[0], mode, 0, Random.Shared.Next(), app.Texts.Language)
            : throw new FormatException(
                $"--mode must be one of {string.Join(", ", localModes)}; other modes start in the lobby");
    }
}

using Velmora.Client.Lobby;
using Velmora.Client.Settings;

namespace Velmora.Client;

/// <summary>
/// The first screen, with the logo and a golden start button. In editions where players choose how to sign in, it first
/// shows the sign-in buttons.
/// </summary>
public sealed class LoginScene : Scene
{
    const float LogoTime = .5f, FadeTime = .15f, SlideTime = .2f;

    /// <summary>
    /// Size of the cats, relative to the home screen. There they have more room, because the logo and the button are
    /// gone.
    /// </summary>
    const float CatScale = .93f;

    /// <summary>A message that the player must read before they start.</summary>
    public string? Notice { get; init; }

    Node screen = null!, cats = null!;
    Widget startButton = null!, logoutButton = null!;
    SignInButtons signInButtons = null!;
    Consent consent = null!;
    ServerView? serverView;

    /// <summary>Whether the logo animation is over and players can sign in.</summary>
    bool isOpen;

    static Edition Edition => Cloud.Edition;
    static LoginManager Login => LoginManager.Instance!;

    protected override void OnCreate()
    {
        screen = Root.Add(App.Screens.Build("login"));
        cats = screen.Find("cats");
        cats.Scale = CatScale;
        foreach (var image in cats.Children.Cast<Widget>().ToArray())
        {
            var puppet = App.PuppetFiles.Get("puppets/" + image.Look.Split('/', ':')[1]);
            PuppetNode.Replace(image, puppet).ClipPlayer.Play("idle", loops: true);
        }
        (startButton, logoutButton) = (screen.Find<Widget>("startButton"), screen.Find<Widget>("logoutButton"));
        startButton.Clicked += EnterMainMenu;
        logoutButton.Clicked += OnLogoutButtonClick;
        foreach (string id in (string[])["AgeIcon", "HealthTips"]) screen.Find(id).Visible = Edition.IsRegionCN;
        screen.Find<Widget>("AgeIcon").Clicked += () => ShowAgeRating(true);
        var close = screen.Find("PopUpAge").Find<Widget>("close");
        close.Clicked += () => ShowAgeRating(false);
        close.Attach(new KeyShortcut());
        var policy = screen.Find<Widget>("privateButton");
        policy.Visible = Edition.IsRegionCN && Edition.PrivacyPage.Length > 0;
        policy.Clicked += () => App.OpenWebPage(Edition.PrivacyPage);
        Root.Attach(new GUISoundManager());
        App.Sound.Volume = SettingView.GetSoundVolume(App);
        Root.Attach(new Ambience("ui/Garden"));
        signInButtons = Root.Attach(new SignInButtons(screen.Find("horizontalLayoutGroup")));
        consent = Root.Attach(new Consent(screen.Find("popUpPrivacy"), () => _ = PressHandler.Run(App, LoginProcess)));
        Root.Attach(new LoginRetryPrompt());
        Login.ApplyEdition();
        if (ServerView.IsNeeded) serverView = Root.Attach(new ServerView(screen));
        startButton.Visible = logoutButton.Visible = false;

        void ShowAgeRating(bool isShown) => screen.Find("PopUpAge").Visible = isShown;
    }

    protected override void OnStart()
    {
        var logo = Root.Find("logoFeedbacks");
        App.Tweens.Run(logo, LogoTime, t => logo.Scale = .6f + .4f * t, Screen.Motion.Ease.OutBack);
        App.Scheduler.After(logo, LogoTime, () => _ = Cloud.RunAndLogErrors(OnLogoFeedbackComplete));
        if (Notice != null) PopUpUI.GetOrCreate(this).ShowPopUp("提示", Notice, "确定", "");
    }

    /// <summary>Runs after the logo animation: checks the client's version, and starts the sign-in.</summary>
    async Task OnLogoFeedbackComplete()
    {
        Action checkAgain = () => _ = Cloud.RunAndLogErrors(OnLogoFeedbackComplete);
        if (!await VersionCheck.CheckIfCanAccess(this, checkAgain) || Root.IsDestroyed) return;
        Publisher.Init();
        // If players can't choose how to sign in, the client uses the account of this device without asking, unless the
        // player has signed out.
        if (Login.HasPlayer) isOpen = true;
        else if (consent.IsNeeded) consent.Show();
        else await LoginProcess();
    }

    /// <summary>
    /// Signs in with the last player's account. In publishers' editions, players must sign in at each start.
    /// </summary>
    async Task LoginProcess()
    {
        PlayTime.InitAntiAddiction(App);
        try
        {
            if (!Edition.UsePlatformSdk || Login.SignIn.IsSignedOut) return;
            if (Edition.IsTestUser) await Login.SignIn.SignInWithDeviceAccount(isTestUser: true);
            else if (Edition.Channel is "vesk" or "oru" || !await Login.SignIn.Resume()) return;
            Login.OnSignedIn();
        }
        finally { isOpen = true; }
    }

    /// <summary>
    /// Updates the buttons in each frame, because players can be signed in and out without a press of these buttons.
    /// </summary>
    protected override void OnUpdate(float time)
    {
        bool isReady = isOpen && Login.HasPlayer, isSignedIn = UserManager.Instance.ObjectId.Length > 0;
        if (isReady && !startButton.Visible) App.Tweens.Run(startButton, FadeTime, t => startButton.Alpha = t);
        startButton.Visible = isReady;
        logoutButton.Visible = isReady || isOpen && isSignedIn;
        signInButtons.IsShown = isOpen && !isReady && !isSignedIn;
        if (serverView != null) serverView.IsPlayerReady = isReady;
    }

    void EnterMainMenu()
    {
        if (serverView != null && UserManager.Instance.FixedRegion.Length == 0)
        {
            MessagesUI.AddTo(this).AddMessage("区域服务未选择", "", MessageLevel.None);
            return;
        }
        startButton.TakesTouches = false;               // a disabled button would turn grey while it slides out
        GUISoundManager.Instance?.PlayEnterMatchingStageSound();
        Publisher.EnterMainMenu();
        // The home screen has the same garden and cats, so only the widgets at the edges change.
        var edges = new EdgeSlider(screen.Children);
        App.Tweens.Run(screen, SlideTime, t =>
        {
            edges.Shift(t);
            cats.Scale = float.Lerp(CatScale, 1, t);
        });
        App.Scheduler.After(Root, SlideTime, () => App.Scenes.Load(new MainMenu()));
    }

    void OnLogoutButtonClick()
    {
        PopUpUI.GetOrCreate(this).ShowPopUp("退出登录", "确定退出当前账号吗", "确定", "取消",
            () => _ = PressHandler.Run(App, () => LoadingOverlay.ShowWhile(Root, Login.SignOut())));
    }
}

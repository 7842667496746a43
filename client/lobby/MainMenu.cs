using Velmora.Client.Heroes;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Client.Settings;
using Velmora.Screen.Motion;

namespace Velmora.Client.Lobby;

/// <summary>The home screen, with buttons that lead to everything else.</summary>
public sealed class MainMenu : Scene
{
    /// <summary>Buttons of the home screen, and for each button the table of the panel that it opens.</summary>
    static readonly (string Widget, string Table)[] panels =
    [
        ("heroBtn", "heroes"), ("shopBtn", "shop"), ("preparationBtn", "gear"), ("taskBtn", "tasks"),
        ("friendsBtn", "friends"),
        ("chatBtn", "chat"), ("mail", "mail"), ("battlePass", "pass"), ("firstWeekRewardsBtn", "signin"),
        ("signInBtn", "signin"), ("noviceGiftPackBtn", "starter"),
        ("petHome", "pethome"), ("rankings", "rankings"), ("replays", "replays"), ("phrases", "phrases")
    ];

    Node home = null!;

    /// <summary>
    /// Counts the buttons that the player has pressed. If several panels have to wait for data, only the last one
    /// opens.
    /// </summary>
    int pressCount;

    protected override void OnCreate()
    {
        home = Root.Add(App.Screens.Build("menu"));
        foreach (var image in home.Find("heroes").Children.Cast<Widget>().ToArray())
        {
            string name = image.Look.Split('/', ':')[1];                           // the look is "cat/NAME:POSE"
            var puppet = App.PuppetFiles.Get("puppets/" + name);
            PuppetNode.Replace(image, puppet).ClipPlayer.Play("idle", loops: true);
        }
        foreach (var (widget, table) in panels) OpenOnTap(home.Find<Widget>(widget), table);
        home.Find<Widget>("VersionText").Text = "v" + MenuManager.matchVersion;
        OpenOnTap(home.Find<Widget>("Player"), "profile");
        AlignWithoutGaps("firstWeekRewardsBtn", "signInBtn", "noviceGiftPackBtn", "petHome");
        AlignWithoutGaps("heroBtn", "shopBtn", "preparationBtn", "taskBtn", "friendsBtn");
        var play = home.Find<Widget>("play");
        play.Clicked += Play;
        Shine(play);

        var messages = MessagesUI.AddTo(this);
        Root.Attach(new GUISoundManager());
        Root.Attach(new LoopPlaybackClip());
        Root.Attach(new SensitiveWordsManager { messagesUI = messages });
        var settings = Panel.AddTo(this, new SettingView(), Root);
        home.Find<Widget>("settings").Clicked += settings.SetActive;
        settings.Widgets.Find<Widget>("language").Clicked += Root.Find("LanguageView")
            .Attach(new LanguageView(() => App.Scenes.Load(new LoginScene()))).OnChangeActive;
        settings.Widgets.Find<Widget>("layoutBtn").Clicked += () => LayoutEditorSession.Begin(App);
        Root.Attach(new GUIFeedbacksManager { Home = home });
        var menu = Root.Attach(new MenuManager { MessagesUI = messages, popUp = PopUpUI.GetOrCreate(this) });
        menu.Suspended += _ => Suspension.ShowPopUp();
        menu.IncompleteStartRequested += startMatch =>
        {
            bool hasBots = MenuManager.Room?.Properties.Get(RoomProperties.HasBots) == true;
            string question = hasBots ? "空位由机器人补上，现在就开始吗" : "还有空位，现在就开始吗";
            PopUpUI.GetOrCreate(this).ShowPopUp("提示", question, "开始", "取消", startMatch);
        };
        Root.Attach(new LobbyPages(play));
        Root.Attach(new ConnectMask());
        Root.Attach(new TutorialStarter());
        Root.Attach(new LoginRetryPrompt());
        Root.Attach(new NoticeView { Popup = home.Find("notice") });
        home.Find("noticeText").Attach(new LinkOpener());
        home.Attach(new MenuBar(home));
        home.Attach(new PlayerSummary(home));
        home.Attach(new MenuLeaderboard(home));
        Rankings.GetOrCreate(this);
        Root.Attach(new RewardsAtHome(home));
        Root.Attach(new Invitations(home.Find("friendsBtn").Find("redDot")));
        BalanceBar.AddTo(home);
    }

    SuspensionPopUp Suspension =>
        Root.GetComponentInChildren<SuspensionPopUp>() ?? PopUpUI.AddTo<SuspensionPopUp>(this);

    protected override void OnStart()
    {
        // Load these data now, so that the first press of a button doesn't wait for them.
        Task.Run(static () => (Panel.Tables, PetConfigInfo.OfGame, CollectionConfig.OfGame));
        Root.GetComponent<SettingView>()!.Init();
        MenuManager.Instance!.Open();
        App.Scheduler.After(home, 1, () => Panel.GetOrCreate<HeroView>(this));  // drawing all heroes takes a moment
        Publisher.ShowFloatingWindow(true);
        _ = Cloud.RunAndLogErrors(ShowDatabaseDamage);
        _ = Cloud.RunAndLogErrors(WarnOfUnsavedAccount);
    }

    static async Task ShowDatabaseDamage()
    {
        if (await Cloud.TakeUnreportedDamage() is not { } damage) return;
        LocalizedText message = damage.BackupTime is { } backupTime
            ? new LocalizedText("你的存档损坏了，已换上{0}的备份", backupTime.ToString("yyyy-MM-dd HH:mm"))
            : "你的存档损坏了，只能重新开始，旧文件还留着";
        MenuManager.Instance?.popUp?.ShowPopUp("提示", message, "确定", "");
    }

    /// <summary>Warns players if their account key isn't on the disk, because they could lose the account.</summary>
    static async Task WarnOfUnsavedAccount()
    {
        if (!await LoginManager.PlayerLoaded || LoginManager.Instance?.SignIn.HasUnsavedKey != true) return;
        MenuManager.Instance?.popUp?.ShowPopUp("提示", "你的账号还没存到这台设备上。先腾出磁盘空间，再退出游戏", "确定", "");
    }

    /// <summary>
    /// Makes a button open a panel. The panel opens when the player's data have been loaded, because it needs them.
    /// </summary>
    void OpenOnTap(Widget button, string table) => button.OnTapAsync(async () =>
    {
        pressCount++;
        int press = pressCount;
        await LoadingOverlay.ShowWithoutBlocking(home, LoginManager.PlayerLoaded);
        if (IsLatest(press) && LoginManager.Instance is not { HasFailed: true }) Panel.GetOrCreate(this, table)!.Open();
    });

    /// <summary>
    /// Returns whether this press was the last one, and the player hasn't left the home screen.
    /// </summary>
    bool IsLatest(int press) => press == pressCount && home.IsShown;

    /// <summary>Aligns buttons without gaps, because some of them may be hidden.</summary>
    void AlignWithoutGaps(params string[] ids)
    {
        var buttons = ids.Select(home.Find).ToArray();
        home.Attach(new CollapsingRow(buttons[^1].Position - buttons[^2].Position, buttons));
    }

    /// <summary>
    /// Moves a light across the play button from time to time. The light fades out at the rounded ends of the button.
    /// </summary>
    static void Shine(Widget play)
    {
        var light = play.Find<Widget>("light");
        float width = light.Parent!.Size.X + light.Size.X;
        var motion = play.Attach(new Animator().Add("PlayButtonShine", .7f, t =>
        {
            light.Visible = t < 1;
            light.Alpha = MathF.Sin(MathF.PI * t);
            light.Position.X = width * (t - .5f);
        }));
        play.Attach(new PlayButtonShineAnim { anim = motion });
    }

    void Play()
    {
        pressCount++;
        int press = pressCount;
        Root.GetComponent<TutorialStarter>()!.RunAfterTutorial(() =>
        {
            if (IsLatest(press)) Panel.GetOrCreate<ModeView>(this).Open();
        });
    }
}

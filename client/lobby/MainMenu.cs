using Velmora.Client.Heroes;
using Velmora.Client.Match;
using Velmora.Client.Ranks;
using Velmora.Client.Rewards;
using Velmora.Client.Settings;
using Velmora.Screen.Motion;

namespace Velmora.Client.Lobby;

/// <summary>Home: a stage in the garden at night, and the ways to everything else.</summary>
public sealed class MainMenu : Scene
{
    /// <summary>The widgets of home that lead on, and the table of the panel that each opens.</summary>
    static readonly (string Widget, string Table)[] ways =
    [
        ("heroBtn", "heroes"), ("shopBtn", "shop"), ("preparationBtn", "gear"), ("taskBtn", "tasks"), ("friendsBtn", "friends"),
        ("chatBtn", "chat"), ("mail", "mail"), ("battlePass", "pass"), ("firstWeekRewardsBtn", "signin"),
        ("signInBtn", "signin"), ("noviceGiftPackBtn", "starter"),
        ("petHome", "pethome"), ("rankings", "rankings"), ("replays", "replays"), ("phrases", "phrases")
    ];

    Node home = null!;

    /// <summary>Counts what he has pressed: of several pages he means the last.</summary>
    int wanted;

    protected override void OnCreate()
    {
        home = Root.Add(App.Screens.Build("menu"));
        foreach (var still in home.Find("heroes").Kids.Cast<Widget>().ToArray())
            Figure.InPlaceOf(still, App.Looks.Get("puppets/" + still.Look.Split('/', ':')[1])).Player.Play("idle", loops: true);
        foreach (var (widget, table) in ways) Lead(home.Find<Widget>(widget), table);
        home.Find<Widget>("VersionText").Text = "v" + MenuManager.matchVersion;
        Lead(home.Find<Widget>("Player"), "profile");
        Line("firstWeekRewardsBtn", "signInBtn", "noviceGiftPackBtn", "petHome");
        Line("heroBtn", "shopBtn", "preparationBtn", "taskBtn", "friendsBtn");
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
        settings.Widgets.Find<Widget>("layoutBtn").Clicked += () => LayoutVisit.Begin(App);
        Root.Attach(new GUIFeedbacksManager { Home = home });
        var lobby = Root.Attach(new MenuManager { MessagesUI = messages, popUp = PopUpUI.Of(this) });
        lobby.Suspended += _ => Suspension.ShowPopUp();
        lobby.Unbalanced += begin => PopUpUI.Of(this)
            .ShowPopUp("提示", MenuManager.Room?.Properties.Get(InRoom.HasBots) == true ? "空位由机器人补上，现在就开始吗" : "还有空位，现在就开始吗", "开始", "取消", begin);
        Root.Attach(new LobbyPages(play));
        Root.Attach(new ConnectMask());
        Root.Attach(new FirstLesson());
        Root.Attach(new ServerQuestion());
        Root.Attach(new NoticeView { Popup = home.Find("notice") });
        home.Find("noticeText").Attach(new LinkOpener());
        home.Attach(new MenuBar(home));
        home.Attach(new Player(home));
        home.Attach(new MenuLeaderboard(home));
        Rankings.Of(this);
        Root.Attach(new RewardsAtHome(home));
        Root.Attach(new Invitations(home.Find("friendsBtn").Find("redDot")));
        Purse.AddTo(home);
    }

    SuspensionPopUp Suspension => Root.ComponentBelow<SuspensionPopUp>() ?? PopUpUI.AddTo<SuspensionPopUp>(this);

    protected override void OnStart()
    {
        Task.Run(static () => (Panel.Tables, PetConfigInfo.OfGame, CollectionConfig.OfGame));      // the first press would wait for them
        Root.Component<SettingView>()!.Init();
        MenuManager.Instance!.Open();
        App.Calls.After(home, 1, () => Panel.Of<HeroView>(this));           // to draw all cats at once would take a moment
        Publisher.ShowFloatingWindow(true);
        _ = Cloud.Alone(TellOfDamage);
    }

    static async Task TellOfDamage()
    {
        if (await Cloud.Damage() is not { } damage) return;
        MenuManager.Instance?.popUp?.ShowPopUp("提示", damage.From is { } from ? new Sentence("你的存档损坏了，已换上{0}的备份", from.ToString("yyyy-MM-dd HH:mm"))
            : "你的存档损坏了，只能重新开始，旧文件还留着", "确定", "");
    }

    /// <summary>All of them show something of the player's own, so they open when his record is there.</summary>
    void Lead(Widget button, string table) => button.OnTap(async () =>
    {
        int mine = ++wanted;
        await Waiting.Beside(home, LoginManager.Record);
        if (IsWanted(mine) && LoginManager.Instance is not { IsCutOff: true }) Panel.Of(this, table)!.Open();
    });

    /// <summary>He has neither pressed another one meanwhile nor gone elsewhere.</summary>
    bool IsWanted(int pressed) => pressed == wanted && home.IsShown;

    /// <summary>Buttons of which some may be missing.</summary>
    void Line(params string[] ids)
    {
        var buttons = ids.Select(home.Find).ToArray();
        home.Attach(new NoGaps(buttons[^1].At - buttons[^2].At, buttons));
    }

    /// <summary>A light runs over the button now and then; at its round ends it is out.</summary>
    static void Shine(Widget play)
    {
        var light = play.Find<Widget>("light");
        float width = light.Parent!.Size.X + light.Size.X;
        var motion = play.Attach(
            new Animator().Add("PlayButtonShine", .7f, t => (light.Visible, light.Alpha, light.At.X) = (t < 1, MathF.Sin(MathF.PI * t), width * (t - .5f))));
        play.Attach(new PlayButtonShineAnim { anim = motion });
    }

    void Play()
    {
        int mine = ++wanted;
        Root.Component<FirstLesson>()!.Before(() =>
        {
            if (IsWanted(mine)) Panel.Of<ModeView>(this).Open();
        });
    }
}

using Velmora.Client.Match;
using Velmora.Client.Settings;

namespace Velmora.Client.Lobby;

/// <summary>Home: a stage in the garden at night, and the ways to everything else.</summary>
public sealed class MainMenu : Scene
{
    /// <summary>The widgets of home that lead on, and the table of the panel that each opens. A way without a panel isn't shown.</summary>
    static readonly (string Widget, string Table)[] ways =
    [
        ("Player", "profile"), ("heroBtn", "heroes"), ("shopBtn", "shop"), ("preparationBtn", "gear"), ("taskBtn", "tasks"), ("friendsBtn", "friends"),
        ("chatBtn", "chat"), ("mail", "mail"), ("battlePass", "pass"), ("firstWeekRewardsBtn", "signin"), ("signInBtn", "signin"), ("noviceGiftPackBtn", "starter"),
        ("petHome", "pethome"), ("rankings", "rankings"), ("replays", "replays"), ("phrases", "phrases")
    ];

    protected override void OnCreate()
    {
        var home = Root.Add(App.Screens.Build("menu"));
        foreach (var still in home.Find("heroes").Kids.Cast<Widget>().ToArray()) Figure.InPlaceOf(still, App.Looks.Get("puppets/" + still.Look.Split('/', ':')[1])).Player.Play("idle", loops: true);
        foreach (var (widget, table) in ways) Lead(home.Find<Widget>(widget), table);
        var play = home.Find<Widget>("play");
        play.Attach(new ButtonEffect { scaleFactor = .96f });
        play.Clicked += Play;
        Root.Attach(new GUISoundManager());
        Root.Attach(new LoopPlaybackClip());
        Root.Attach(new SettingView("settings", home.Find<Widget>("settings")));
        Root.Attach(new GUIFeedbacksManager { Home = home });
        Root.Attach(new MenuManager { MessagesUI = MessagesUI.AddTo(this), popUp = PopUpUI.Of(this) });
        Root.Attach(new LobbyPages());
        Root.Attach(new FirstLesson());
    }

    protected override void OnStart()
    {
        Root.Component<SettingView>()!.Init();
        MenuManager.Instance!.Open();
        _ = Cloud.Alone(TellOfDamage);
    }

    static async Task TellOfDamage()
    {
        if (await Cloud.Damage() is not { } damage) return;
        string text = damage.From is { } from ? string.Format(MenuManager.Localization("你的存档损坏了，已换上{0}的备份"), from.ToString("yyyy-MM-dd HH:mm"))
            : MenuManager.Localization("你的存档损坏了，只能重新开始，旧文件还留着");
        MenuManager.Instance?.popUp?.ShowPopUp("提示", text, "确定", "");
    }

    void Lead(Widget button, string table)
    {
        button.Visible = button.Visible && Panel.OfTable(table) != null;
        button.Clicked += () => Panel.Of(this, table)?.SetActive();
    }

    void Play()
    {
        GUISoundManager.Instance?.PlayEnterMatchingStageSound();
        Root.Component<FirstLesson>()!.Before(ChooseMode);
    }

    void ChooseMode()
    {
        if (Panel.Of(this, "modes") is { } modes) modes.SetActive();
        else LocalMatch.Play(App, GameData.Heroes[App.Preferences.GetInt("last-hero")]);
    }
}

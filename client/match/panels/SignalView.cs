/*
 * Sends signals by dispatching SEND_MESSAGE events, and shows messages that other code passes to
 * the Show methods. Three countdowns drive it, all run down in OnUpdate: one for the banner, one
 * in each text line, and one that the three buttons share as their cooldown. OnCreate must have
 * run before the other methods, because it finds the nodes they use.
 */
using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>The three signals to the team, and what comes from others: a banner, lines of text, feelings.</summary>
public sealed class SignalView : Component
{
    const float btnTime = 5, BannerTime = 2.5f, LineTime = 7;
    const int MostLines = 3;

    /// <summary>
    /// The position is the index that ShowQuickMessage takes, 0 to 14, so reordering changes what
    /// an index says. Each entry is also the key given to Localization.
    /// </summary>
    public static readonly string[] quickMessageString =
    [
        "666", "冷静别上头", "我的失误了", "没事不急", "等我复活再团", "打团请保护我", "别团等人齐", "小心草丛",
        "清理兵线", "状态不好撤退", "猥琐发育", "进攻敌方防御塔", "集合埋伏", "优先推塔", "精彩的比赛",
    ];

    /// <summary>
    /// Newest first; Left is the time until the line is removed.
    /// </summary>
    readonly List<(Node Line, float Left)> lines = [];
    Widget[] buttons = [], btnCdMask = [];
    Node quickMessageBroadcast = null!, scrollMsg = null!;
    float btnTimer, bannerTimer;

    protected override void OnCreate()
    {
        buttons = [Node.Find<Widget>("attackSignal"), Node.Find<Widget>("defendSignal"), Node.Find<Widget>("gatherSignal")];
        btnCdMask = [.. buttons.Select(b => b.Find<Widget>("btnCdMask"))];
        for (int i = 0; i < buttons.Length; i++)
        {
            // The button's position becomes the message type, so the order of the array must match
            // InputMessageType. The copy is needed too: a handler that captured i would see 3
            // after the loop.
            var type = (InputMessageType)i;
            buttons[i].Clicked += () => Send(type);
            buttons[i].Attach(new ButtonEffect());
            buttons[i].Visible = !MatchSimulation.IsWatching;
        }
        (quickMessageBroadcast, scrollMsg) = (Node.Find("quickMessageBroadcast"), Node.Find("scrollMsg"));
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, _ => { foreach (var button in buttons) button.Visible = false; });
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    public void Init()
    {
        quickMessageBroadcast.Visible = false;
        scrollMsg.Find("messageContent").Destroy();
        scrollMsg.Visible = true;
    }

    void Send(InputMessageType type)
    {
        // One signal blocks all three buttons for btnTime. In practice nothing is sent and no
        // cooldown starts.
        if (btnTimer > 0 || MatchSimulation.ModeType == MatchModeType.Practice) return;
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.SEND_MESSAGE, new InputMessageData { Index = -1, Type = (int)type, IsEnabled = true }), this);
        btnTimer = btnTime;
    }

    /// <param name="portrait">who says it; null: nobody</param>
    /// <param name="index">one of the quick messages, or -1 for another text</param>
    public void ShowQuickMessage(string? portrait, int index, string text)
    {
        var face = quickMessageBroadcast.Find<Widget>("portrait");
        face.Visible = portrait != null;
        if (portrait != null) face.Look = portrait;
        // With an index of 0 or more, text is ignored. A new message replaces the one on show and
        // restarts its time.
        quickMessageBroadcast.Find<Widget>("messageTxt").Text = MenuManager.Localization(index >= 0 ? quickMessageString[index] : text);
        quickMessageBroadcast.Visible = true;
        bannerTimer = BannerTime;
    }

    /// <summary>A line of rich text, the newest above the others.</summary>
    public void ShowMessage(string text)
    {
        var line = (Widget)App.Screens.Part("hud", "noteLine");
        line.Text = text;
        lines.Insert(0, (scrollMsg.Add(line), LineTime));
        // A fourth line pushes out the oldest, at index 3. The rest are then spread over the
        // height: at 90, they sit at 0, 30 and 60.
        if (lines.Count > MostLines) Drop(MostLines);
        for (int i = 0; i < lines.Count; i++) lines[i].Line.At.Y = scrollMsg.Size.Y / MostLines * i;
    }

    void Drop(int index)
    {
        lines[index].Line.Destroy();
        lines.RemoveAt(index);
    }

    public void ShowEmoticon(EntityRef hero, int emoticon) => CatManager.Show(hero, emoticon);

    protected override void OnUpdate(float time)
    {
        if (bannerTimer > 0 && (bannerTimer -= time) <= 0) quickMessageBroadcast.Visible = false;
        // Backwards, because Drop shifts the later lines down. All lines get the same time, so the
        // oldest go first, from the end, and the others can keep their places.
        for (int i = lines.Count - 1; i >= 0; i--)
            if ((lines[i] = lines[i] with { Left = lines[i].Left - time }).Left <= 0) Drop(i);
        if (btnTimer > 0) btnTimer -= time;
        for (int i = 0; i < buttons.Length; i++)
        {
            // The mask empties with the cooldown: 5 left gives 1, 2.5 gives 0.5. Max is there
            // because the last step can take the timer below 0.
            buttons[i].Enabled = btnTimer <= 0;
            (btnCdMask[i].Visible, btnCdMask[i].Fill) = (btnTimer > 0, Math.Max(0, btnTimer / btnTime));
        }
    }
}

using Velmora.Client.Core;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// What players say to each other. Here: how the local one does it, by three signals at the edge and a panel with quick
/// messages, feelings and a field to write in.
/// </summary>
public sealed partial class SignalView : Component
{
    const float btnTime = 5, msgBtnTime = 3;
    const int Nothing = -1, FriendsPage = 2;

    /// <summary>More a message to the players can't carry.</summary>
    const int MostText = 31;

    Widget[] buttons = [];
    ButtonPause signalPause = null!, emoticonPause = null!;
    Node quickMessage = null!, redDot = null!, toggleRedDot = null!;
    Widget messageBtnIcon = null!;
    Vector2 iconPlace;
    Tabs toggles = null!;
    List<Node> scrollRects = [];
    TextField inputField = null!;
    InputMessageTeamType teamType;

    protected override void OnCreate()
    {
        buttons = [Node.Find<Widget>("attackSignal"), Node.Find<Widget>("defendSignal"), Node.Find<Widget>("gatherSignal")];
        for (int i = 0; i < buttons.Length; i++)
        {
            var type = (InputMessageType)i;
            buttons[i].Clicked += () => SendSignal(type);
            buttons[i].Attach(new ButtonEffect());
            buttons[i].Visible = !MatchSimulation.IsWatching;
        }
        signalPause = new(btnTime, buttons, [.. buttons.Select(b => b.Find<Widget>("btnCdMask"))]);
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, _ => { foreach (var button in buttons) button.Visible = false; });

        var panel = Scene.Root.Add(App.Screens.Build("messages"));
        quickMessage = panel.Find("quickMessage");
        quickMessage.Visible = false;
        FindPanelButton();
        FindPages();
        FindFriends();
        App.Soon.Panel(panel);
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void FindPanelButton()
    {
        var messageButton = Node.Find<Widget>("messageButton");
        messageButton.Attach(new ButtonEffect());
        messageButton.Clicked += OnChangeMessageActive;
        messageBtnIcon = messageButton.Find<Widget>("messageBtnIcon");
        iconPlace = messageBtnIcon.At;
        redDot = messageButton.Find("redDot");
        emoticonPause = new(msgBtnTime, [messageButton], [messageButton.Find<Widget>("messageCdMask")]);
    }

    void FindPages()
    {
        toggles = new(quickMessage.FindAll<Widget>("toggles"));
        toggles.Changed += OnChangeToggleValue;
        toggleRedDot = quickMessage.Find("toggleRedDot");
        toggleRedDot.Visible = false;
        scrollRects = quickMessage.FindAll<Node>("scrollRects");
        Offer("quickMessageContent", Scheme.Messages, (row, id) => ((Widget)row).Text = MenuManager.Localization(Scheme.quickMessageString[id]), id =>
        {
            SendMessage(InputMessageType.QuickMessage, id);
            OnChangeMessageActive();
        });
        Offer("emoticonContent", Scheme.Emoticons, ShowEmoticonItem, SendEmoticon);
        inputField = new(quickMessage.Find<Widget>("inputField"), MostText);
        inputField.Sent += text => Write(inputField, text, checkedText => SendMessage(InputMessageType.Message, Nothing, checkedText, teamType));
        quickMessage.Find<Widget>("scope").Clicked += OnChangeMessageTeamType;
    }

    void Offer(string list, Scheme scheme, Action<Node, int> show, Action<int> send)
    {
        var ids = scheme.Read(App.Preferences);
        var rows = quickMessage.Find<Rows>(list);
        rows.Count = ids.Count;
        rows.Bind = (row, index) => show(row, ids[index]);
        rows.OnTap(index => send(ids[index]));
    }

    static void ShowEmoticonItem(Node row, int id)
    {
        var info = EmoticonList.GetEmoticonInfo(id)!;
        row.Find<Widget>("icon").Look = info.icon;
        row.Find<Widget>("emoticonName").Text = MenuManager.Localization(info.name);
    }

    // ---- the panel

    public void OnChangeMessageActive()
    {
        bool opens = quickMessage.Visible = !quickMessage.Visible;
        if (opens) GUISoundManager.Instance?.PlayCommonButtonClick(); else GUISoundManager.Instance?.PlayBackReturnSound();
        (messageBtnIcon.Look, messageBtnIcon.At) = opens ? ("messageBtnIcons0", Vector2.Zero) : ("messageBtnIcons1", iconPlace);
        redDot.Visible = false;
    }

    public void OnChangeToggleValue(int page)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        for (int i = 0; i < scrollRects.Count; i++) scrollRects[i].Visible = i == page;
        if (page == FriendsPage) toggleRedDot.Visible = false;
        ShowField();
    }

    public void OnChangeMessageTeamType()
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        teamType = teamType == InputMessageTeamType.Same ? InputMessageTeamType.All : InputMessageTeamType.Same;
        quickMessage.Find("same").Visible = teamType == InputMessageTeamType.Same;
        quickMessage.Find("all").Visible = teamType == InputMessageTeamType.All;
    }

    // ---- sending

    void SendSignal(InputMessageType type)
    {
        SendMessage(type);
        signalPause.Start();
    }

    void SendEmoticon(int id)
    {
        if (MatchSimulation.Predicted is not { } frame || GameManager.GetLocalPlayer() is var me && !(frame.Has<CharacterData>(me) && frame.Get<CharacterData>(me).IsDead))
        {
            SendMessage(InputMessageType.Emoticon, id, scope: InputMessageTeamType.All);
            emoticonPause.Start();
        }
        OnChangeMessageActive();
    }

    /// <summary>Only Enter sends: who takes his hand off the keys to walk on hasn't finished his sentence.</summary>
    void Write(TextField field, string text, Action<string> send)
    {
        text = SensitiveWordsManager.Instance!.StringCheckAndReplace(text);
        if (text != "") send(text);
        field.Set("");
        OnChangeMessageActive();
    }

    void SendMessage(InputMessageType type, int index = Nothing, string content = "", InputMessageTeamType scope = InputMessageTeamType.Same)
    {
        if (MatchSimulation.ModeType == MatchModeType.Practice && type != InputMessageType.Emoticon) return;
        var message = new InputMessageData { Index = index, TeamType = (int)scope, Type = (int)type, IsEnabled = true, Content = content };
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.SEND_MESSAGE, message), this);
    }

    protected override void OnUpdate(float time)
    {
        signalPause.Update(time);
        emoticonPause.Update(time);
        PlaceLines();
    }
}

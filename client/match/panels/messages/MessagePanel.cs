using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// The message panel, with pages for quick messages, emoticons, private messages and the history, and a text field.
/// </summary>
public sealed partial class SignalView
{
    const int FriendsPage = 2, AllPage = 3;

    /// <summary>Maximum length of a message to other players, in characters.</summary>
    const int MaxTextLength = 31;

    /// <summary>The text of each page while it is empty.</summary>
    static readonly string[] hints = ["在主菜单里挑好，下一局就能用", "在主菜单里挑好，下一局就能用", "好友写来的话会出现在这里", "还没有人说话"];

    [Id] readonly ScrollList quickMessageContent = null!, emoticonContent = null!;
    [Id("chatContent")] readonly ScrollList historyList = null!;
    [Id] readonly Node toggleRedDot = null!;                                // marks unread messages on the friends tab
    [Id] readonly Node empty = null!;
    [Id] readonly Widget scope = null!;                                     // switches between own team and all players
    [Id] readonly Node same = null!, all = null!;                           // the two labels of that button
    [Id] readonly Node[] scrollRects = null!;                               // the pages
    [Id("toggles")] readonly Widget[] tabs = null!;
    [Id("inputField")] readonly Widget input = null!;
    Node redDot = null!;                                                    // marks unread messages on the button
    Widget messageBtnIcon = null!;
    Vector2 iconPlace;
    Tabs toggles = null!;
    ScrollList[] lists = [];
    TextField inputField = null!;
    InputMessageTeamType teamType;

    void BuildPanel()
    {
        var messageButton = Node.Find<Widget>("messageButton");
        messageButton.Attach(new ButtonEffect());
        messageButton.Clicked += SetActive;
        CloseButton = messageButton;
        messageBtnIcon = messageButton.Find<Widget>("messageBtnIcon");
        iconPlace = messageBtnIcon.Position;
        redDot = messageButton.Find("redDot");
        emoticonPause = new(msgBtnTime, [messageButton], [messageButton.Find<Widget>("messageCdMask")]);

        toggles = new(tabs);
        if (MatchSimulation.IsWatching) ShowOnlyChat();
        toggles.Changed += OnChangeToggleValue;
        toggleRedDot.Visible = false;
        BuildFriends();
        lists =
        [
            FillChoices(quickMessageContent, QuickChatSet.Messages,
                (row, id) => ((Widget)row).Text = MenuManager.Localization(QuickChatSet.quickMessageString[id]),
                SendQuickMessage),
            FillChoices(emoticonContent, QuickChatSet.Emoticons, ShowEmoticonItem, SendEmoticon),
            friendContent, historyList,
        ];
        inputField = new(input, MaxTextLength);
        inputField.Submitted += _ =>
            SendAndClose(inputField, text => SendMessage(InputMessageType.Message, NoIndex, text, teamType));
        scope.Clicked += OnChangeMessageTeamType;
    }

    /// <summary>
    /// Shows spectators only private messages and the history, because they can't write to the players of the match.
    /// </summary>
    void ShowOnlyChat()
    {
        float offset = tabs[FriendsPage].Position.X - tabs[0].Position.X;
        for (int i = 0; i < tabs.Length; i++)
        {
            tabs[i].Visible = i >= FriendsPage;
            tabs[i].Position.X = tabs[i].Position.X - offset;
        }
        toggles.Select(AllPage);
    }

    ScrollList FillChoices(ScrollList rows, QuickChatSet choices, Action<Node, int> show, Action<int> send)
    {
        var ids = choices.Read(App.Preferences);
        rows.Count = ids.Count;
        rows.Bind = (row, index) => show(row, ids[index]);
        rows.OnTap(index => send(ids[index]));
        return rows;
    }

    static void ShowEmoticonItem(Node row, int id)
    {
        var info = EmoticonList.GetEmoticonInfo(id)!;
        row.Find<Widget>("icon").Look = info.icon;
        row.Find<Widget>("emoticonName").Text = MenuManager.Localization(info.name);
    }

    public override void Open()
    {
        base.Open();
        messageBtnIcon.Look = "messageBtnIcons0";
        messageBtnIcon.Position = Vector2.Zero;
        redDot.Visible = false;
        ShowPage();
    }

    public override void Close()
    {
        base.Close();
        messageBtnIcon.Look = "messageBtnIcons1";
        messageBtnIcon.Position = iconPlace;
    }

    public void OnChangeToggleValue(int page)
    {
        GUISoundManager.Instance?.PlaySwitchCategoryOp2Sound();
        if (page == FriendsPage) toggleRedDot.Visible = false;
        ShowPage();
    }

    /// <summary>Shows the selected page. Private messages on it count as read if the panel is open.</summary>
    void ShowPage()
    {
        int page = toggles.SelectedIndex;
        for (int i = 0; i < scrollRects.Length; i++) scrollRects[i].Visible = i == page;
        empty.Visible = lists[page].Count == 0;
        empty.Find<Widget>("line").Text = MenuManager.Localization(hints[page]);
        var conversation = page == FriendsPage ? openConversation : null;
        if (IsOpen && conversation != null) _ = TapChatAPI.Instance.OnRead(conversation.UserId);
        friendInput.Visible = conversation != null;
        input.Visible = scope.Visible = conversation == null && !MatchSimulation.IsWatching;
    }

    /// <summary>Switches between messages to the player's team and messages to all players.</summary>
    public void OnChangeMessageTeamType()
    {
        teamType = teamType == InputMessageTeamType.Same ? InputMessageTeamType.All : InputMessageTeamType.Same;
        same.Visible = teamType == InputMessageTeamType.Same;
        all.Visible = teamType == InputMessageTeamType.All;
    }

    /// <summary>
    /// Sends the text and closes the panel. Called when the player presses Enter, but not when they only leave the text
    /// field: they may want to walk first, and finish their message later.
    /// </summary>
    void SendAndClose(TextField field, Action<string> send)
    {
        bool isSent = field.SendText(send);
        if (isSent) Close();
    }
}

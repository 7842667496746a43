using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>The list of custom rooms. Players enter one by a tap or by its key, or create their own.</summary>
public sealed class RoomListView() : Panel("rooms")
{
    const float RefreshInterval = 1;

    [Id] readonly ScrollList content = null!;
    [Id] readonly Node emptyRooms = null!;
    [Id] readonly Widget quickJoin = null!, privateRoom = null!, createRoom = null!;
    List<RoomListEntry> entries = [];
    KeyDialog privateRoomView = null!, joinPrivateRoomView = null!;
    MenuManager menu = null!;
    string lockedRoom = "";
    float secondsToRefresh;

    protected override void OnCreate()
    {
        menu = MenuManager.Instance!;
        privateRoomView = AddWindow("privateRoomView",
            new KeyDialog("inputField", "onJoinPrivateRoom", OnJoinPrivateRoom));
        joinPrivateRoomView = AddWindow("joinPrivateRoomView",
            new KeyDialog("joinPrivateRoomInputField", "joinPrivateRoomBtn",
                key => Enter(key, "密钥错误，请重试", lockedRoom)));
        privateRoomView.Bind("onCreatePrivateRoom", OnCreatePrivateRoom);
        privateRoom.Clicked += privateRoomView.Open;
        quickJoin.Clicked += () => { if (menu.IsInLobby) menu.OnQuicklyJoinRoomClick(); };
        createRoom.Clicked += () => { if (menu.IsInLobby) menu.OnCreateRoomClick(); };
        content.Bind = Show;
        content.OnTap(i => Join(entries[i]), "joinRoom");
        menu.Changed += UpdateRoomList;
        UpdateRoomList();
    }

    protected override void OnShow() => privateRoomView.Widgets.Visible = joinPrivateRoomView.Widgets.Visible = false;

    protected override void OnDestroy() => menu.Changed -= UpdateRoomList;

    /// <summary>Closes the list and leaves the room service, because the player goes back to the home screen.</summary>
    public override void Close()
    {
        base.Close();
        if (menu.Page == MenuPage.RoomList) menu.Leave();
    }

    void UpdateRoomList()
    {
        entries = RoomListEntry.Of(menu.OpenRooms);
        content.Count = entries.Count;
        emptyRooms.Visible = menu.IsInLobby && entries.Count == 0;
        content.Refresh();
    }

    /// <summary>Updates the clocks of running matches.</summary>
    protected override void OnUpdate(float time)
    {
        secondsToRefresh -= time;
        if (secondsToRefresh > 0) return;
        secondsToRefresh = RefreshInterval;
        content.Refresh();
    }

    void Show(Node row, int i)
    {
        var entry = entries[i];
        row.Alpha = entry.IsRunning ? .5f : 1;
        row.Find<Widget>("roomName").Text = entry.Name == null
            ? MenuManager.Localization("房间 ") + entry.Number : RichText.Escape(entry.Name);
        row.Find("lockObj").Visible = entry.IsLocked;
        row.Find<Widget>("playerCount").Text = entry.IsRunning
            ? MenuManager.Localization("游戏中") : $"{entry.PlayerCount}/{entry.MaxPlayers}";
        row.Find("joinRoom").Visible = !entry.IsRunning;
        var playTime = row.Find<Widget>("playTime");
        playTime.Visible = entry.IsRunning;
        if (entry.IsRunning)
            playTime.Text =
                DateTimeUtil.FormatTimeForSeconds((int)Math.Max(0,
                    (DateTimeUtil.GetTimestamp() - entry.StartTime) / 1000));
    }

    void Join(RoomListEntry entry)
    {
        if (!entry.IsLocked)
        {
            if (menu.IsInLobby) menu.JoinRoom(entry.Room);
            return;
        }
        lockedRoom = entry.Room;
        joinPrivateRoomView.Open();
    }

    /// <param name="noRoomMessage">the message if no room has this key</param>
    /// <param name="listedRoom">the room that the player has chosen in the list</param>
    void Enter(string key, string noRoomMessage, string? listedRoom = null)
    {
        if (menu.IsInLobby) menu.JoinByKey(key, noRoomMessage, listedRoom);
    }

    void OnCreatePrivateRoom(string key)
    {
        if (menu.IsInLobby) menu.CreateRoom(key);
    }

    void OnJoinPrivateRoom(string key) => Enter(key, "该私密房间不存在");
}

/// <summary>Asks for the six-digit key of a room.</summary>
/// <param name="joinButton">the button that Enter presses</param>
public sealed class KeyDialog(string input, string joinButton, Action<string> join) : Panel("")
{
    TextField field = null!;

    protected override void OnCreate()
    {
        field = new(Widgets.Find<Widget>(input), RoomProperties.AccessCodeLength);
        field.Changed += text =>
        {
            if (!text.All(char.IsAsciiDigit)) field.Set(string.Concat(text.Where(char.IsAsciiDigit)));
        };
        Bind(joinButton, join);
        field.Submitted += _ =>
        {
            Widgets.Find<Widget>(joinButton).Click();
            App.Stage.SetFocus(field);                          // the player may have to correct the key
        };
        field.Cancelled += Close;                               // so one press of Esc closes the dialog
    }

    protected override void OnShow()
    {
        field.Set("");
        App.Stage.SetFocus(field);
    }

    /// <param name="handleKey">handles the key when the button is pressed</param>
    public void Bind(string button, Action<string> handleKey) => Widgets.Find<Widget>(button).Clicked += () =>
    {
        // The dialog stays open until the player is in the room, so that they can try another key.
        if (RoomListEntry.IsKey(field.Text)) handleKey(field.Text);
        else ShowToast("请输入六位数字密钥");
    };
}

using Velmora.Client.Profile;

namespace Velmora.Client.Social;

/// <summary>
/// Shows another player, with buttons such as chat and invite. The panel has two forms: a large one in the middle of
/// the screen, and a small card next to a row. Every button closes the panel.
/// </summary>
public sealed class PlayerDetails() : Panel("card", "content", opens: static sounds => sounds.PlayCommonButtonClick())
{
    const float Gap = 20;

    /// <summary>The widgets of one of the two forms. The IDs of the small one begin with "card".</summary>
    sealed class Form(Node root, Func<string, string> id)
    {
        public readonly Node Root = root;
        public readonly Widget Avatar = root.Find<Widget>(id("AvatarImg")), Name = root.Find<Widget>(id("NameTxt")),
            State = root.Find<Widget>(id("StateTxt")), Rank = root.Find<Widget>(id("RankIcon")),
            AddFriend = root.Find<Widget>(id("AddFriendBtn")), Chat = root.Find<Widget>(id("ChatBtn")),
                ViewInfo = root.Find<Widget>(id("ViewInfoBtn"));
    }

    [Id] readonly Widget shade = null!, blockBtn = null!, cardInviteBtn = null!;

    /// <summary>The button with which chat administrators mute the player.</summary>
    [Id] readonly Widget bannedBtn = null!;
    Form full = null!, small = null!;

    /// <summary>The look of the dark background behind the large form.</summary>
    string shadow = "";

    /// <summary>The player who is shown: ID, URL of the avatar, and name.</summary>
    string userId = "", url = "", name = "";

    /// <summary>The panel that closes when a button opens another one.</summary>
    Panel? parent;

    /// <summary>
    /// Counts how often the panel was opened, so that responses about an earlier player can be ignored.
    /// </summary>
    int openCount;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    protected override void OnCreate()
    {
        full = new(Widgets.Find("content"), static id => char.ToLowerInvariant(id[0]) + id[1..]);
        // The whole screen has the ID "card", too.
        small = new(Widgets.Find("cardAvatarImg").Parent!, static id => "card" + id);
        shadow = shade.Look;
        shade.Clicked += Close;
        CloseButton = shade;
        foreach (var form in (Form[])[full, small])
        {
            BindButton(form.AddFriend, AddFriend);
            BindButton(form.Chat, Chat);
            BindButton(form.ViewInfo, () => GetOrCreate<PlayerView>(Scene).Show(userId, url, name));
        }
        BindButton(cardInviteBtn, Invite);
        BindButton(blockBtn, Block);
        BindButton(bannedBtn, Mute);
    }

    void BindButton(Widget button, Action act) => button.Clicked += () =>
    {
        Widgets.Visible = false;
        act();
    };

    /// <param name="url">URL of the avatar; "" if the caller doesn't know it</param>
    /// <param name="level">level of the rank; 0 for none, null if the caller doesn't know it</param>
    public void Show(string userId, string url, string name, int? level)
    {
        parent = null;
        Fill(full, small, userId, url, name, level);
        bannedBtn.Visible = UserManager.Instance.isChatAdministrators;
        blockBtn.Visible = userId != UserManager.Instance.ObjectId;
        ArrangeButtons(680, full.ViewInfo, blockBtn, bannedBtn);
        Open();
    }

    /// <param name="position">
    /// point in canvas units of the window, next to which the card appears, such as <c>row.Place.Middle</c>
    /// </param>
    /// <param name="parent">the panel to hide when a button opens another one</param>
    public void ShowCard(string userId, string url, string name, Vector2 position, int? level = 0, Panel? parent = null)
    {
        this.parent = parent;
        Fill(small, full, userId, url, name, level);
        ShowInvite();
        Vector2 stage = App.Stage.Root.Size, half = small.Root.Size / 2 + new Vector2(Gap);
        float right = position.X + half.X;
        var middle = new Vector2(right + half.X <= stage.X ? right : position.X - half.X, position.Y);
        small.Root.Position = Vector2.Clamp(middle, half, stage - half) - stage / 2;
        Open();
    }

    void ShowInvite()
    {
        cardInviteBtn.Visible = Friends.GetFriendInfo(userId) is { } friend && MenuManager.Instance is { } lobby
            && lobby.CanInvite(friend);
        ArrangeButtons(608, small.AddFriend, cardInviteBtn, small.Chat, small.ViewInfo);
    }

    /// <summary>
    /// The status of a friend, which may change while the card is open, or of the signed-in player; null for all other
    /// players.
    /// </summary>
    string? State
    {
        get
        {
            if (Friends.GetFriendInfo(userId) is { } friend) return FriendStatus.Of(friend);
            return userId == UserManager.Instance.ObjectId ? FriendStatus.Presence(true) : null;
        }
    }

    protected override void OnUpdate(float time)
    {
        if (State is not { } state || state == VisibleForm.State.Text) return;
        VisibleForm.State.Text = state;
        if (VisibleForm == small) ShowInvite();
    }

    Form VisibleForm => full.Root.Visible ? full : small;

    void Fill(Form form, Form other, string userId, string url, string name, int? level)
    {
        this.userId = userId;
        this.url = url;
        this.name = name;
        openCount++;
        form.Root.Visible = true;
        other.Root.Visible = false;
        Body = form.Root;
        shade.Look = form == full ? shadow : "";
        form.Name.Text = PlayerText.ToSingleLine(name);
        form.Avatar.ShowAvatar(url);
        form.Rank.ShowRank(level ?? 0, form.State);
        form.State.Text = State ?? "";
        bool isFriend = Friends.GetFriendInfo(userId) != null;
        form.AddFriend.Visible = !isFriend && userId != UserManager.Instance.ObjectId;
        form.Chat.Visible = isFriend;
        if (State == null || url == "") _ = Cloud.RunAndLogErrors(() => LookUp(form));
        _ = Cloud.RunAndLogErrors(() => LookUpRank(form));
    }

    async Task LookUpRank(Form form)
    {
        int opening = openCount, level = await PlayerAvatars.GetRank(userId);
        if (opening == openCount) form.Rank.ShowRank(level, form.State);
    }

    /// <summary>
    /// Loads the status and the avatar if the caller didn't know them. The response is ignored if the panel shows
    /// another player by then.
    /// </summary>
    async Task LookUp(Form form)
    {
        int opening = openCount;
        if (await Friends.SearchUserById(userId) is not { } found || opening != openCount) return;
        form.State.Text = State ?? FriendStatus.Presence(found.Online);
        if (url != "") return;
        url = found.User.Avatar;
        form.Avatar.ShowAvatar(url);
    }

    /// <summary>Distributes the visible buttons over the width.</summary>
    static void ArrangeButtons(float width, params ReadOnlySpan<Widget> buttons)
    {
        int count = 0, place = 0;
        foreach (var button in buttons) if (button.Visible) count++;
        foreach (var button in buttons)
        {
            if (!button.Visible) continue;
            button.Size.X = width / count;
            button.Position.X = width * ((place + .5f) / count - .5f);
            place++;
        }
    }

    // ---- actions of the buttons

    void AddFriend() => Friends.AddFriend(userId, () => ShowToast("已发送好友申请"));

    /// <summary>Opens the chat with the player, unless it is already open behind the card.</summary>
    void Chat()
    {
        var chat = GetOrCreate<ChatView>(Scene);
        if (chat.ShowsFriends) return;
        if (parent != null) parent.Widgets.Visible = false;
        chat.Show(userId);
    }

    /// <summary>Invites a friend to play. If the friend has gone offline, the room says so.</summary>
    void Invite()
    {
        if (Friends.GetFriendInfo(userId) is not { } friend) return;
        if (parent != null) parent.Widgets.Visible = false;
        MenuManager.Instance?.InviteFriend(friend);
    }

    void Block()
    {
        string target = userId, list = $"{MenuManager.Localization("好友1")}-{MenuManager.Localization("黑名单")}";
        ConfirmForPlayer("确定拉黑{0}吗 拉黑游戏好友 会删除好友关系 可在{1}中解除屏蔽", list,
            () => Friends.BlockFriend(target, () => ShowToast("拉黑成功，不会收到该玩家聊天信息")));
    }

    void Mute()
    {
        string target = userId;
        ConfirmForPlayer("确定禁言{0}吗", "", () => TapDataStorage.Instance.AddChatBanned(target));
    }

    /// <summary>
    /// Asks for a confirmation. The question contains the player's name and another text, both in gold.
    /// </summary>
    void ConfirmForPlayer(string question, string detail, Func<Task> confirmed)
    {
        static string Gold(string words) => $"<color=#FED702>{PlayerText.ToSingleLine(words)}</color>";
        PopUpUI.GetOrCreate(Scene)
            .ShowRaw("", string.Format(MenuManager.Localization(question), Gold($"[{name}]"), Gold(detail)),
            MenuManager.Localization("确定"), MenuManager.Localization("取消"), () => _ = PressHandler.Run(App, confirmed));
    }
}

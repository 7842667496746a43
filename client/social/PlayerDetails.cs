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
    Form largeForm = null!, smallForm = null!;

    const float LargeButtonsWidth = 680, SmallButtonsWidth = 608;

    /// <summary>The look of the dark background behind the large form.</summary>
    string shadeLook = "";

    /// <summary>The player who is shown: ID, URL of the avatar, and name.</summary>
    string userId = "", avatarUrl = "", name = "";

    /// <summary>The panel that closes when a button opens another one.</summary>
    Panel? parent;

    /// <summary>
    /// Counts how often the panel was opened, so that responses about an earlier player can be ignored.
    /// </summary>
    int openCount;

    static TapFriendsAPI Friends => TapFriendsAPI.Instance;

    protected override void OnCreate()
    {
        largeForm = new(Widgets.Find("content"), static id => char.ToLowerInvariant(id[0]) + id[1..]);
        // The whole screen has the ID "card", too.
        smallForm = new(Widgets.Find("cardAvatarImg").Parent!, static id => "card" + id);
        shadeLook = shade.Look;
        shade.Clicked += Close;
        CloseButton = shade;
        foreach (var form in (Form[])[largeForm, smallForm])
        {
            BindButton(form.AddFriend, AddFriend);
            BindButton(form.Chat, Chat);
            BindButton(form.ViewInfo, () => GetOrCreate<PlayerView>(Scene).Show(userId, avatarUrl, name));
        }
        BindButton(cardInviteBtn, Invite);
        BindButton(blockBtn, Block);
        BindButton(bannedBtn, Mute);
    }

    void BindButton(Widget button, Action action) => button.Clicked += () =>
    {
        Widgets.Visible = false;
        action();
    };

    /// <param name="avatarUrl">URL of the avatar; "" if the caller doesn't know it</param>
    /// <param name="level">the rank to show until the server has sent the current one; null for none</param>
    public void Show(string userId, string avatarUrl, string name, int? level)
    {
        parent = null;
        Fill(largeForm, smallForm, userId, avatarUrl, name, level);
        bannedBtn.Visible = UserManager.Instance.isChatAdministrators;
        blockBtn.Visible = userId != UserManager.Instance.ObjectId;
        ArrangeButtons(LargeButtonsWidth, largeForm.ViewInfo, blockBtn, bannedBtn);
        Open();
    }

    /// <param name="position">
    /// point in canvas units of the window, next to which the card appears, such as <c>row.Place.Middle</c>
    /// </param>
    /// <param name="parent">the panel to hide when a button opens another one</param>
    public void ShowCard(string userId, string avatarUrl, string name, Vector2 position, int? level = 0,
        Panel? parent = null)
    {
        this.parent = parent;
        Fill(smallForm, largeForm, userId, avatarUrl, name, level);
        ShowInvite();
        Vector2 screenSize = App.Stage.Root.Size, halfSize = smallForm.Root.Size / 2 + new Vector2(Gap);
        float rightX = position.X + halfSize.X;
        var middle = new Vector2(rightX + halfSize.X <= screenSize.X ? rightX : position.X - halfSize.X, position.Y);
        smallForm.Root.Position = Vector2.Clamp(middle, halfSize, screenSize - halfSize) - screenSize / 2;
        Open();
    }

    void ShowInvite()
    {
        cardInviteBtn.Visible = Friends.GetFriendInfo(userId) is { } friend && MenuManager.Instance is { } menu
            && menu.CanInvite(friend);
        ArrangeButtons(SmallButtonsWidth, smallForm.AddFriend, cardInviteBtn, smallForm.Chat, smallForm.ViewInfo);
    }

    /// <summary>
    /// The status of a friend, which may change while the card is open, or of the signed-in player; null for all other
    /// players.
    /// </summary>
    string? State
    {
        get
        {
            if (Friends.GetFriendInfo(userId) is { } friend) return FriendStatus.Format(friend);
            return userId == UserManager.Instance.ObjectId ? FriendStatus.FormatPresence(true) : null;
        }
    }

    protected override void OnUpdate(float time)
    {
        if (State is not { } state || state == VisibleForm.State.Text) return;
        VisibleForm.State.Text = state;
        if (VisibleForm == smallForm) ShowInvite();
    }

    Form VisibleForm => largeForm.Root.Visible ? largeForm : smallForm;

    void Fill(Form form, Form hiddenForm, string userId, string avatarUrl, string name, int? level)
    {
        this.userId = userId;
        this.avatarUrl = avatarUrl;
        this.name = name;
        openCount++;
        form.Root.Visible = true;
        hiddenForm.Root.Visible = false;
        Body = form.Root;
        shade.Look = form == largeForm ? shadeLook : "";
        form.Name.Text = PlayerText.ToSingleLine(name);
        form.Avatar.ShowAvatar(avatarUrl);
        form.Rank.ShowRank(level ?? 0, form.State);
        form.State.Text = State ?? "";
        bool isFriend = Friends.GetFriendInfo(userId) != null;
        form.AddFriend.Visible = !isFriend && userId != UserManager.Instance.ObjectId;
        form.Chat.Visible = isFriend;
        if (State == null || avatarUrl == "") _ = Cloud.RunAndLogErrors(() => LookUp(form));
        _ = Cloud.RunAndLogErrors(() => LookUpRank(form));
    }

    async Task LookUpRank(Form form)
    {
        int openNumber = openCount;
        int level = await PlayerAvatars.GetRank(userId);
        if (openNumber == openCount) form.Rank.ShowRank(level, form.State);
    }

    /// <summary>
    /// Loads the status and the avatar if the caller didn't know them. The response is ignored if the panel shows
    /// another player by then.
    /// </summary>
    async Task LookUp(Form form)
    {
        int openNumber = openCount;
        if (await Friends.SearchUserById(userId) is not { } player || openNumber != openCount) return;
        form.State.Text = State ?? FriendStatus.FormatPresence(player.Online);
        if (avatarUrl != "") return;
        avatarUrl = player.User.Avatar;
        form.Avatar.ShowAvatar(avatarUrl);
    }

    /// <summary>Distributes the visible buttons over the width.</summary>
    static void ArrangeButtons(float width, params ReadOnlySpan<Widget> buttons)
    {
        int count = 0, visibleIndex = 0;
        foreach (var button in buttons) if (button.Visible) count++;
        foreach (var button in buttons)
        {
            if (!button.Visible) continue;
            button.Size.X = width / count;
            button.Position.X = width * ((visibleIndex + .5f) / count - .5f);
            visibleIndex++;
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
    void ConfirmForPlayer(string question, string detail, Func<Task> onConfirm)
    {
        static string Gold(string words) => $"<color=#FED702>{PlayerText.ToSingleLine(words)}</color>";
        PopUpUI.GetOrCreate(Scene)
            .ShowRaw("", string.Format(MenuManager.Localization(question), Gold($"[{name}]"), Gold(detail)),
            MenuManager.Localization("确定"), MenuManager.Localization("取消"), () => _ = PressHandler.Run(App, onConfirm));
    }
}

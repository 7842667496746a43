using Velmora.Client.Heroes;
using Velmora.Screen.Drawing;
using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>
/// A seat in the team room. It shows the cat from the player's avatar on a stage. An empty seat offers to invite a
/// friend.
/// </summary>
public sealed class MatchingPlayer
{
    /// <summary>Opacity of the texts of a player who is away.</summary>
    const float AwayAlpha = .5f;

    static readonly Color ownColour = Colours.Parse("#FFD800");

    /// <summary>Colours the cat of a player who is away. A translucent cat would show the stage behind it.</summary>
    static readonly Color awayTint = new(112, 104, 136);

    [Id] readonly Widget stage = null!, invite = null!, cat = null!, nameTxt = null!, addFriendBtn = null!,
        rankIcon = null!, rankName = null!, glow = null!, absenceTxt = null!;

    /// <summary>The player's avatar.</summary>
    [Id] readonly Widget avatrImg = null!;

    /// <summary>The mark of the leader.</summary>
    [Id] readonly Widget homeownerIcon = null!;
    readonly TextStyle style;
    readonly HeroStage figure;

    /// <param name="befriend">sends a friend request to this account ID</param>
    /// <param name="showCard">shows a player's card beside their avatar</param>
    /// <param name="inviteFriend">handles a tap on the empty seat</param>
    public MatchingPlayer(Node seat, Action<string> befriend, Action<FriendRecord, Vector2> showCard,
        Action inviteFriend)
    {
        IdAttribute.Bind(this, seat);
        figure = new(cat);
        style = nameTxt.Style with { Colour = Color.White };
        addFriendBtn.Clicked += () =>
        {
            befriend(userId);
            addFriendBtn.Visible = false;
        };
        stage.Clicked += inviteFriend;
        invite.Clicked += inviteFriend;
        avatrImg.Clicked += async () =>
        {
            if (await TeamRoom.GetFriendUserInfo(userId) is { } player && player.User.Id == userId)
                showCard(player, avatrImg.Bounds.Middle);
        };
        ClearUserInfo();
    }

    /// <summary>The account ID of the player on this seat; empty if the seat is free.</summary>
    public string userId { get; private set; } = "";

    public void ClearUserInfo() => Show("", "", 0);

    /// <summary>Hides the button on a free seat while it is unknown who sits there.</summary>
    public bool CanInvite { set => stage.TakesTouches = invite.Visible = value && userId == ""; }

    /// <param name="nickname">the name from the room, which is shown until the account has been loaded</param>
    /// <param name="absence">why the team waits for the player; empty if they are here</param>
    public async void SetUserInfo(string id, string nickname, bool isMasterClient, string absence)
    {
        bool isNew = id != userId, isBack = absence == "";
        if (isNew) Show(id, nickname, 0);
        homeownerIcon.Visible = isMasterClient;
        figure.Tint = isBack ? Color.White : awayTint;
        nameTxt.Alpha = rankIcon.Alpha = rankName.Alpha = isBack ? 1 : AwayAlpha;
        absenceTxt.Text = MenuManager.Localization(absence);
        if (!isNew) return;
        var player = UserManager.Instance;
        if (id == player.ObjectId)
        {
            nameTxt.Text = RichText.Escape(player.UserName);
            nameTxt.Style = style with { Colour = ownColour };
            ShowCat(player.Avatar);
        }
        else if (await TeamRoom.GetFriendUserInfo(id) is { } profile && id == userId)
        {
            nameTxt.Text = RichText.Escape(profile.User.Nickname);
            ShowCat(profile.User.Avatar);
            addFriendBtn.Visible = !TeamRoom.IsFriend(id);
        }
        int level = await PlayerAvatars.GetRank(id);
        if (id == userId) ShowRank(level);
    }

    void Show(string id, string nickname, int level)
    {
        userId = id;
        bool isTaken = id != "";
        stage.Look = isTaken ? "stage" : "seat";
        avatrImg.Visible = glow.Visible = isTaken;
        addFriendBtn.Visible = false;
        stage.TakesTouches = invite.Visible = !isTaken;
        nameTxt.Text = RichText.Escape(nickname);
        nameTxt.Style = style;
        absenceTxt.Text = "";
        if (isTaken) ShowCat("");
        ShowRank(level);
        if (!isTaken) homeownerIcon.Visible = false;
    }

    /// <summary>
    /// Shows the cat from the player's avatar. If the avatar is a photo, shows the default cat.
    /// </summary>
    void ShowCat(string face) =>
        figure.Show(RandomAvatarData.IsKnown(face) ? face[RandomAvatarData.AddressPrefix.Length..] : "cat");

    void ShowRank(int level)
    {
        rankIcon.ShowRank(level);
        rankName.Text = level == 0 ? "" : UserManager.Instance.GetQualifyingLevelName(level - 1, isHomePage: false);
    }
}

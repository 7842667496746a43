using Velmora.Client.Heroes;
using Velmora.Screen.Drawing;
using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>A place in the team room: the cat that a player has as his face, on a stage; or an empty one that waits for a friend.</summary>
public sealed class MatchingPlayer
{
    static readonly Color own = Colours.Parse("#FFD800");

    [Id] readonly Widget stage = null!, invite = null!, avatrImg = null!, cat = null!, nameTxt = null!, addFriendBtn = null!,
        homeownerIcon = null!, rankIcon = null!, rankName = null!, glow = null!;
    readonly Node canvasGroup;
    readonly TextStyle style;
    readonly HeroStage figure;

    /// <param name="meet">is told who sits here, and where that is</param>
    /// <param name="ask">an empty place was tapped</param>
    public MatchingPlayer(Node seat, Action<string> befriend, Action<FriendRecord, Vector2> meet, Action ask)
    {
        IdAttribute.Bind(this, canvasGroup = seat);
        figure = new(cat);
        style = nameTxt.Style with { Colour = Color.White };
        addFriendBtn.Clicked += () =>
        {
            befriend(userId);
            addFriendBtn.Visible = false;
        };
        stage.Clicked += ask;
        invite.Clicked += ask;
        avatrImg.Clicked += async () =>
        {
            if (await TeamRoom.GetFriendUserInfo(userId) is { } found && found.User.Id == userId) meet(found, avatrImg.Place.Middle);
        };
        ClearUserInfo();
    }

    /// <summary>Empty: nobody sits here.</summary>
    public string userId { get; private set; } = "";

    public void ClearUserInfo() => Show("", "", 0);

    /// <param name="nickname">as the room has it; his own row tells more, and comes when it comes</param>
    /// <param name="alpha">less for somebody who isn't back yet</param>
    public async void SetUserInfo(string id, string nickname, bool isMasterClient, float alpha)
    {
        (homeownerIcon.Visible, canvasGroup.Alpha) = (isMasterClient, alpha);
        if (id == userId) return;
        Show(id, nickname, 0);
        var player = UserManager.Instance;
        if (id == player.ObjectId)
        {
            (nameTxt.Text, nameTxt.Style) = (RichText.Plain(player.UserName), style with { Colour = own });
            Stand(player.Avatar);
        }
        else if (await TeamRoom.GetFriendUserInfo(id) is { } found && id == userId)
        {
            nameTxt.Text = RichText.Plain(found.User.Nickname);
            Stand(found.User.Avatar);
            addFriendBtn.Visible = !TeamRoom.IsFriend(id);
        }
        int level = await Faces.Rank(id);
        if (id == userId) ShowRank(level);
    }

    void Show(string id, string nickname, int level)
    {
        userId = id;
        bool isTaken = id != "";
        stage.Look = isTaken ? "stage" : "seat";
        avatrImg.Visible = glow.Visible = isTaken;
        addFriendBtn.Visible = false;
        stage.Solid = invite.Visible = !isTaken;
        (nameTxt.Text, nameTxt.Style) = (RichText.Plain(nickname), style);
        if (isTaken) Stand("");
        ShowRank(level);
        if (!isTaken) (homeownerIcon.Visible, canvasGroup.Alpha) = (false, 1);
    }

    /// <summary>Whose face is a picture of his own stands there as a cat like any other.</summary>
    void Stand(string face) => figure.Show(RandomAvatarData.IsKnown(face) ? face[RandomAvatarData.Own.Length..] : "cat");

    void ShowRank(int level)
    {
        rankIcon.ShowRank(level);
        rankName.Text = level == 0 ? "" : UserManager.Instance.GetQualifyingLevelName(level - 1, isHomePage: false);
    }
}

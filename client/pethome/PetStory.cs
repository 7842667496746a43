namespace Velmora.Client.PetHome;

/// <summary>
/// A post about a cat's outing, ready for display: with the current name and avatar of the cat's owner, and with texts
/// of this version.
/// </summary>
/// <param name="Value">the value of the found item; 0 if the cat has found nothing</param>
/// <param name="IsRise">whether the found item is more valuable than the one that the player had</param>
public sealed record PetStory(string PlayerName, string Avatar, PetCat Cat, PetEvent Outing, long Time,
    CollectionDefine? FoundItem, int Value, bool IsNew, bool IsRise)
{
    static PetConfigInfo Tables => PetConfigInfo.OfGame;

    /// <summary>
    /// Prepares a post for display. Returns null if this version doesn't know the post's cat or outing.
    /// </summary>
    public static PetStory? Of(PetMeowFriendCircleInfo post, string player, string avatar)
    {
        if (Tables.FindCatConfig(post.catId) is not { } cat) return null;
        if (Tables.FindGoOutEventConfig(post.outingEventId) is not { } outing) return null;
        bool hasFoundItem = post.isNew || post.collectionValue > 0;
        var foundItem = hasFoundItem ? CollectionConfig.OfGame.Find(post.collectionCode) : null;
        return new(player, avatar, cat, outing, post.timeStamp, foundItem, post.collectionValue, post.isNew,
            post.isRise);
    }

    /// <summary>Returns all posts in the rows of these players, newest first.</summary>
    public static List<PetStory> Read(IEnumerable<Row> rows)
    {
        var stories = new List<PetStory>();
        foreach (var row in rows)
        {
            var (name, avatar) = FindOwner(row.Owner);
            foreach (var post in row.As<PetStories>().meowFriendCircles)
                if (Of(post, name, avatar) is { } story) stories.Add(story);
        }
        stories.Sort(static (a, b) => b.Time.CompareTo(a.Time));
        return stories;
    }

    static (string Name, string Avatar) FindOwner(string playerId)
    {
        var currentUser = UserManager.Instance;
        if (playerId == currentUser.ObjectId) return (currentUser.UserName, currentUser.Avatar);
        return currentUser.friendInfos.Find(friend => friend.User.Id == playerId) is { } friend
            ? (friend.User.Nickname, friend.User.Avatar) : ("", "");
    }

    /// <summary>Returns a text such as "5 minutes ago". Both times are Unix times in seconds.</summary>
    public static string GetTimeDifference(long timeStamp, long now) => (now - timeStamp) switch
    {
        < 60 => MenuManager.Localization("1分钟前"),
        < 3600 and var secondsPassed => PetTexts.Format("{0}分钟前", secondsPassed / 60),
        < 86400 and var secondsPassed => PetTexts.Format("{0}小时前", secondsPassed / 3600),
        var secondsPassed => PetTexts.Format("{0}天前", secondsPassed / 86400)
    };
}

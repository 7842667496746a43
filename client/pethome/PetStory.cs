using System.Text.Json;

namespace Velmora.Client.PetHome;

/// <summary>
/// A post about a cat's outing, as it is shown. Others have written it, so of their post only numbers are taken: who it is from
/// is known by the row, and all words are our own.
/// </summary>
public sealed record PetStory(string Player, string Avatar, PetCat Cat, PetEvent Outing, long Time, CollectionDefine? Find, int Value, bool IsNew, bool IsRise)
{
    /// <summary>Clocks of players differ, but not by more.</summary>
    const int Ahead = 86400;

    static PetConfigInfo Tables => PetConfigInfo.OfGame;

    /// <summary>Null: it tells of a cat or a place that nobody knows, or of tomorrow.</summary>
    public static PetStory? Of(PetMeowFriendCircleInfo post, string player, string avatar, long now)
    {
        if (Tables.FindCatConfig(post.catId) is not { } cat || Tables.FindGoOutEventConfig(post.outingEventId) is not { } outing || post.timeStamp <= 0 || post.timeStamp > now + Ahead) return null;
        var find = CollectionConfig.OfGame.Find(post.collectionCode ?? "");
        return new(player, avatar, cat, outing, post.timeStamp, find, Math.Clamp(post.collectionValue, 0, find?.maxValue ?? 0), post.isNew, post.isRise);
    }

    /// <summary>All that is in players' rows, the newest first. What can't be read costs nobody else his own.</summary>
    public static List<PetStory> Read(IEnumerable<Row> rows, long now)
    {
        var stories = new List<PetStory>();
        foreach (var row in rows)
        {
            var (name, avatar) = Known(row.Text("userId"));
            foreach (var json in row.As<List<JsonElement>>("meowFriendCircles") ?? [])
                if (Post(json) is { } post && Of(post, name, avatar, now) is { } story) stories.Add(story);
        }
        stories.Sort(static (a, b) => b.Time.CompareTo(a.Time));
        return stories;
    }

    static PetMeowFriendCircleInfo? Post(JsonElement json)
    {
        try { return CloudJson.Read<PetMeowFriendCircleInfo?>(json); }
        catch (JsonException) { return null; }
    }

    static (string Name, string Avatar) Known(string player)
    {
        var own = UserManager.Instance;
        return player == own.ObjectId ? (own.UserName, own.Avatar) : own.friendInfos.Find(friend => friend.User.Id == player) is { } friend ? (friend.User.Nickname, friend.User.Avatar) : ("", "");
    }

    public static string GetTimeDifference(long timeStamp, long now) => (now - timeStamp) switch
    {
        < 60 => MenuManager.Localization("1分钟前"),
        < 3600 and var past => PetTexts.Filled("{0}分钟前", past / 60),
        < 86400 and var past => PetTexts.Filled("{0}小时前", past / 3600),
        var past => PetTexts.Filled("{0}天前", past / 86400)
    };
}

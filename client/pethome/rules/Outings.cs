namespace Velmora.Client.PetHome;

/// <summary>
/// Cats go out by themselves: a trip is planned, she leaves, and hours later she is back with a letter. The next trip is
/// planned when that is opened; until then she stays at home, and the letter with her.
/// </summary>
public partial class Household
{
    const int Shortest = 3 * Hour, EarliestStart = 10, LatestStart = 59;

    /// <summary>As many failed checks as no trip has: she is back, and her letter waits.</summary>
    const int Back = 100;

    readonly HashSet<PetCatInfo> atHome = [];

    /// <summary>When the player came in.</summary>
    public long Since { get; private set; }

    /// <summary>As she was when the player came in: nobody comes or goes while he looks.</summary>
    public bool IsAtHome(PetCatInfo cat) => atHome.Contains(cat);

    public bool HasLetter(PetCatInfo cat) => IsAtHome(cat) && cat.goOutInfo is { id: >= 0, count: Back };

    void LookForCats()
    {
        Since = now();
        atHome.Clear();
        foreach (var cat in Cats)
        {
            FollowClock(cat.goOutInfo, LatestStart * 60);
            if (cat.toyInfo.id >= 0 || IsOut(cat.goOutInfo)) continue;
            atHome.Add(cat);
            if (cat.goOutInfo.id < 0) cat.goOutInfo = Plan(cat);
        }
    }

    bool IsOut(CatEventInfo trip)
    {
        if (trip.id < 0 || trip.count == Back || trip.time >= Since) return false;
        if (Since - trip.time <= Shortest || Since - trip.updateTime <= HalfHour) return true;
        bool isBack = chance.Next(100) < trip.count * 20 - Cats.Count * 10 + 90;
        (trip.count, trip.updateTime) = isBack ? (Back, 0) : (trip.count + 1, Since);
        return !isBack;
    }

    CatEventInfo Plan(PetCatInfo cat) => Config.GetGoOutEvent(cat, chance) is { } trip
        ? new() { id = trip.id, time = now() + chance.Next(EarliestStart, LatestStart + 1) * 60 } : new();

    /// <summary>She tells where she has been, and gives what she brought. Null: there is no letter.</summary>
    public PetMeowFriendCircleInfo? OpenLetter(PetCatInfo cat)
    {
        if (!HasLetter(cat) || Config.FindGoOutEventConfig(cat.goOutInfo.id) is not { } trip) return null;
        var player = UserManager.Instance;
        var story = new PetMeowFriendCircleInfo
        {
            userId = player.ObjectId, userAvatarUrl = player.Avatar, userName = player.UserName, catNmae = Config.FindCatConfig(cat.id)!.name, catId = cat.id,
            outingEventId = trip.id, timeStamp = Since, collectionCode = trip.collection.code
        };
        if (chance.Next(100) >= trip.collection.probability && Finds.Find(trip.collection.code) is { } thing) Keep(thing, story);
        Info.meowFriendCircles.Add(story);
        (Info.diamond, cat.emotion, cat.money) = (Sum(Info.diamond, trip.diamond), Sum(cat.emotion, trip.emotion), Sum(cat.money, trip.silverFish));
        cat.goOutInfo = Plan(cat);
        return story;
    }

    /// <summary>The better one of two stays.</summary>
    void Keep(CollectionDefine thing, PetMeowFriendCircleInfo story)
    {
        int value = story.collectionValue = chance.Next(thing.minValue, thing.maxValue);
        if (Info.collections.Find(find => find.code == thing.code) is { } owned)
        {
            story.isRise = owned.value < value;
            (owned.value, owned.updateTime) = (Math.Max(owned.value, value), Since);
        }
        else
        {
            story.isNew = true;
            Info.collections.Add(new() { code = thing.code, value = value, rarity = thing.rarity, createTime = Since, isNew = true });
        }
    }
}

namespace Velmora.Rules;

/// <summary>
/// Cats go out by themselves: a trip is planned, she leaves, and hours later she is back with a letter. The next trip is
/// planned when that is opened; until then she stays at home, and the letter with her.
/// </summary>
public partial class Household
{
    const int Shortest = 3 * Hour, EarliestStart = 10, LatestStart = 59;

    /// <summary>As many failed checks as no trip has: she is back, and her letter waits.</summary>
    public const int Back = 100;

    /// <summary>Characters of a row that are left for stories: months of them. Its oldest ones make room for new ones.</summary>
    const int RoomForStories = 40_000;

    /// <param name="since">when the player came in: nobody comes or goes while he looks</param>
    public static bool IsAtHome(PetCatInfo cat, long since) =>
        cat.toyInfo.id < 0 && (cat.goOutInfo.id < 0 || cat.goOutInfo.count == Back || cat.goOutInfo.time >= since);

    public static bool HasLetter(PetCatInfo cat) => cat.toyInfo.id < 0 && cat.goOutInfo is { id: >= 0, count: Back };

    /// <summary>Who was out may be back, and who has nothing to do makes plans.</summary>
    public void LookForCats()
    {
        foreach (var cat in Info.Cats)
        {
            FollowClock(cat.goOutInfo, LatestStart * 60);
            if (cat.toyInfo.id < 0 && !IsOut(cat.goOutInfo) && cat.goOutInfo.id < 0) cat.goOutInfo = Plan(cat);
        }
    }

    bool IsOut(CatEventInfo trip)
    {
        if (trip.id < 0 || trip.count == Back || trip.time >= now) return false;
        if (now - trip.time <= Shortest || now - trip.updateTime <= HalfHour) return true;
        bool isBack = books.Chance.Next(100) < trip.count * 20 - Info.Cats.Count * 10 + 90;
        (trip.count, trip.updateTime) = isBack ? (Back, 0) : (trip.count + 1, now);
        return !isBack;
    }

    CatEventInfo Plan(PetCatInfo cat) => Tables.GetGoOutEvent(cat, books.Chance) is { } trip
        ? new() { id = trip.id, time = now + books.Chance.Next(EarliestStart, LatestStart + 1) * 60 } : new();

    /// <summary>She tells where she has been, and gives what she brought.</summary>
    public PetMeowFriendCircleInfo OpenLetter(PetCatInfo cat)
    {
        var trip = Tables.FindGoOutEventConfig(cat.goOutInfo.id)!;
        var story = new PetMeowFriendCircleInfo
        {
            userId = books.Account.userId, userAvatarUrl = books.Account.userAvatar, userName = books.Account.userName,
            catNmae = Tables.FindCatConfig(cat.id)!.name, catId = cat.id,
            outingEventId = trip.id, timeStamp = now, collectionCode = trip.collection.code
        };
        if (books.Chance.Next(100) >= trip.collection.probability && CollectionConfig.OfGame.Find(trip.collection.code) is { } thing) Keep(thing, story);
        Tell(story);
        (Info.diamond, cat.emotion, cat.money) = (Sum(Info.diamond, trip.diamond), Sum(cat.emotion, trip.emotion), Sum(cat.money, trip.silverFish));
        cat.goOutInfo = Plan(cat);
        return story;
    }

    /// <summary>The better one of two stays.</summary>
    void Keep(CollectionDefine thing, PetMeowFriendCircleInfo story)
    {
        int value = story.collectionValue = books.Chance.Next(thing.minValue, thing.maxValue);
        if (Info.collections.Find(find => find.code == thing.code) is { } owned)
        {
            story.isRise = owned.value < value;
            (owned.value, owned.updateTime) = (Math.Max(owned.value, value), now);
        }
        else
        {
            story.isNew = true;
            Info.collections.Add(new() { code = thing.code, value = value, rarity = thing.rarity, createTime = now, isNew = true });
        }
    }

    /// <summary>Friends read it in his row.</summary>
    void Tell(PetMeowFriendCircleInfo story)
    {
        var stories = books.Own<PetStories>().meowFriendCircles;
        stories.Add(story);
        int first = stories.Count, room = RoomForStories;
        while (first > 0 && (room -= CloudJson.Write(stories[first - 1]).GetRawText().Length) >= 0) first--;
        stories.RemoveRange(0, first);
    }
}

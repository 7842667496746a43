namespace Velmora.Rules;

// Cats go out on their own. A trip is planned, the cat leaves, and hours later it comes home with a letter. Then the
// cat stays at home until the player opens the letter, which also plans the next trip.
public partial class PetHomeRules
{
    const int MinTripSeconds = 3 * Hour;

    /// <summary>Minimum and maximum number of minutes from the plan of a trip until the cat leaves.</summary>
    const int EarliestStart = 10, LatestStart = 59;

    /// <summary>
    /// The <see cref="CatEventInfo.count"/> of a cat that has come home with a letter. While the cat is out, the field
    /// counts the checks at which the cat didn't come home. That number always stays below this one.
    /// </summary>
    public const int ReturnedWithLetter = 100;

    /// <summary>
    /// Maximum number of characters for all stories of a player, enough for months. If there are more, the oldest
    /// stories are deleted.
    /// </summary>
    const int MaxStoriesLength = 40_000;

    /// <param name="entryTime">when the player entered the home. A cat doesn't leave while the player is there</param>
    public static bool IsAtHome(PetCatInfo cat, long entryTime) =>
        cat.toyInfo.id < 0
        && (cat.goOutInfo.id < 0 || cat.goOutInfo.count == ReturnedWithLetter || cat.goOutInfo.time >= entryTime);

    public static bool HasLetter(PetCatInfo cat) =>
        cat.toyInfo.id < 0 && cat.goOutInfo is { id: >= 0, count: ReturnedWithLetter };

    /// <summary>Brings cats back whose trip is over, and plans trips for cats that have nothing to do.</summary>
    public void UpdateOutings()
    {
        foreach (var cat in Info.Cats)
        {
            CorrectClockChange(cat.goOutInfo, LatestStart * 60);
            if (cat.toyInfo.id >= 0) continue;
            if (cat.goOutInfo.id < 0) cat.goOutInfo = PlanTrip(cat);
            else UpdateTrip(cat.goOutInfo);
        }
    }

    /// <summary>After the shortest duration of a trip, each call may let the cat come home with a letter.</summary>
    void UpdateTrip(CatEventInfo trip)
    {
        if (trip.count == ReturnedWithLetter || trip.time >= currentTime) return;
        if (currentTime - trip.time <= MinTripSeconds || currentTime - trip.updateTime <= HalfHour) return;
        int returnPercent = trip.count * 20 - Info.Cats.Count * 10 + 90;
        bool isBack = context.Random.Next(100) < returnPercent;
        trip.count = isBack ? ReturnedWithLetter : trip.count + 1;
        trip.updateTime = isBack ? 0 : currentTime;
    }

    CatEventInfo PlanTrip(PetCatInfo cat) => Config.GetGoOutEvent(cat, context.Random) is { } trip
        ? new() { id = trip.id, time = currentTime + context.Random.Next(EarliestStart, LatestStart + 1) * 60 } : new();

    /// <summary>Opens a cat's letter: returns its story, and gives the player what the cat has brought.</summary>
    public PetMeowFriendCircleInfo OpenLetter(PetCatInfo cat)
    {
        var trip = Config.FindGoOutEventConfig(cat.goOutInfo.id)!;
        var story = new PetMeowFriendCircleInfo
        {
            userId = context.Account.userId, userAvatarUrl = context.Account.userAvatar,
            userName = context.Account.userName, catNmae = Config.FindCatConfig(cat.id)!.name, catId = cat.id,
            outingEventId = trip.id, timeStamp = currentTime, collectionCode = trip.collection.code
        };
        if (context.Random.Next(100) >= trip.collection.probability
            && CollectionConfig.OfGame.Find(trip.collection.code) is { } thing)
            AddToCollection(thing, story);
        SaveStory(story);
        Info.diamond = AddToBalance(Info.diamond, trip.diamond);
        cat.emotion = AddToBalance(cat.emotion, trip.emotion);
        cat.money = AddToBalance(cat.money, trip.silverFish);
        cat.goOutInfo = PlanTrip(cat);
        return story;
    }

    /// <summary>Adds a thing to the collection. If the player has one already, the more valuable one is kept.</summary>
    void AddToCollection(CollectionDefine thing, PetMeowFriendCircleInfo story)
    {
        int value = context.Random.Next(thing.minValue, thing.maxValue);
        story.collectionValue = value;
        if (Info.collections.Find(find => find.code == thing.code) is { } owned)
        {
            story.isRise = owned.value < value;
            (owned.value, owned.updateTime) = (Math.Max(owned.value, value), currentTime);
        }
        else
        {
            story.isNew = true;
            Info.collections.Add(new()
            {
                code = thing.code, value = value, rarity = thing.rarity, createTime = currentTime, isNew = true
            });
        }
    }

    /// <summary>Saves a story in the player's row, where friends can read it.</summary>
    void SaveStory(PetMeowFriendCircleInfo story)
    {
        var stories = context.Get<PetStories>().meowFriendCircles;
        stories.Add(story);
        int firstKept = stories.Count, remainingLength = MaxStoriesLength;
        while (firstKept > 0)
        {
            remainingLength -= CloudJson.Write(stories[firstKept - 1]).GetRawText().Length;
            if (remainingLength < 0) break;
            firstKept--;
        }
        stories.RemoveRange(0, firstKept);
    }
}

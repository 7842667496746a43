namespace Velmora.Client.Gallery;

/// <summary>The pet home of the sample account, and the stories of its friends' cats.</summary>
static class SamplePet
{
    /// <summary>Fills a pet home as if the player had used it for a few weeks.</summary>
    /// <param name="factor">factor for the number of fish</param>
    public static void Furnish(PetInfo home, int factor)
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        home.diamond = 12;
        home.goldfish = 1340 * factor;
        home.silverfish = 265 * factor;
        home.homeLevel = 2;
        home.homeGrowthValue = 22000;
        home.petCatInfos =
        [
            new()
            {
                level = 6, growthValue = 1920, emotion = 85, emotionUpdateTime = now, money = 120, food = 62,
                bookStage = [2, 2, 2, 1], foodInfo = new() { id = 2, time = now - 8200, count = 3, updateTime = now }
            }
        ];
        (string Code, int Value)[] foundItems =
        [
            ("fuse", 195), ("bottle", 180), ("cog", 165), ("shell", 80), ("tile", 72), ("page", 63), ("marble", 26),
            ("leaf", 22), ("button", 20), ("crust", 20),
        ];
        home.collections = [.. foundItems.Select(static foundItem => new PetCollectionInfo
        {
            code = foundItem.Code, value = foundItem.Value,
            rarity = CollectionConfig.OfGame.Find(foundItem.Code)!.rarity,
        })];
    }

    /// <summary>Adds the stories of the player's own cat.</summary>
    public static void AddStories(PetStories stories)
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        stories.meowFriendCircles =
        [
            new()
            {
                catId = 0, outingEventId = 8, timeStamp = now - 100_000, collectionCode = "crust", collectionValue = 20,
            },
            new()
            {
                catId = 0, outingEventId = 21, timeStamp = now - 70, collectionCode = "bottle", collectionValue = 180,
                isNew = true,
            },
        ];
    }

    /// <summary>Adds a story of a friend's cat: a race over the roofs.</summary>
    /// <param name="number">gives each friend's story a different time</param>
    public static void AddStories(PetStories stories, int number)
    {
        long time = DateTimeUtil.GetSecondsTimestamp() - 7200 - 5000 * (number % 7);
        stories.meowFriendCircles = [new() { outingEventId = 13, timeStamp = time }];
    }
}

/*
 * Plays through the pet home by applying actions to a test player and then reading the home back
 * from that player. Each test starts from the home that the constructor stores, moves the player's
 * clock with Wait, and calls UpdateHome so that the rules catch up with the time that has passed.
 * Nothing in the home is expected to change by waiting alone, so an assertion about food, mood,
 * toys or trips needs a visit first. Actions carry the state that the sender last saw, such as a
 * feeding time, which is why the helpers read it from the cat just before they apply one. Random
 * results are checked as ranges over many repetitions.
 */
using System.Text.Json;

namespace Velmora.Rules.Tests;

public sealed class PetHomeTests
{
    /// <summary>
    /// Times are in seconds, like the clock values in the home. ShrimpRice is the id of a food that
    /// costs 16 silverfish and lasts six hours.
    /// </summary>
    const int Minute = 60, Hour = 3600, Day = 24 * Hour, ShrimpRice = 2;

    /// <summary>
    /// xUnit creates a new instance of the class for each test case, so the clock and the rows of
    /// one case don't reach the next.
    /// </summary>
    readonly TestActionContext player = new();

    public PetHomeTests() => SetHome(NewHome);

    /// <summary>
    /// Builds a new object on each read. The balances 40 and 500 are the starting point of expected
    /// values such as 43 diamonds or 500 - 3 * 16 silverfish, so changing them here breaks those
    /// tests.
    /// </summary>
    static PetInfo NewHome => new() { diamond = 40, silverfish = 500 };
    /// <summary>
    /// Asks the player again on each read, so an assertion after an action sees the current home
    /// and not an object that was fetched earlier.
    /// </summary>
    PetInfo Home => player.Get<PetInfo>();
    PetCatInfo Cat => Home.Cats[0];

    /// <summary>
    /// Whole Unix seconds, with the fraction cut off, in the same unit as the times stored for
    /// food, toys, trips and mood.
    /// </summary>
    long Now => (long)(player.Now - DateTime.UnixEpoch).TotalSeconds;

    void SetHome(PetInfo home) => player[PetInfo.Class] = home;

    /// <summary>
    /// Edits the home inside an action that names its row, so a test can prepare a state that would
    /// take long to reach by playing. The returned true has no meaning here, it only gives the
    /// action a result.
    /// </summary>
    void ChangeHome(Action<PetInfo> change) => player.Apply([PetInfo.Class], context =>
    {
        change(context.Get<PetInfo>());
        return true;
    });

    /// <summary>
    /// Returns the diamonds that this visit pays. Pass false for a player who is already in the pet
    /// home, because entering also restarts the current half hour of mood drift.
    /// </summary>
    int UpdateHome(bool isEntering = true) => player.Apply(new UpdatePetHome(isEntering));

    /// <summary>
    /// Moves the clock without running any rule. A negative number turns it back.
    /// </summary>
    void Wait(int seconds) => player.Now = player.Now.AddSeconds(seconds);

    /// <summary>
    /// The trip's time identifies the letter. Opening it changes that time, so the same request
    /// can't succeed twice.
    /// </summary>
    PetMeowFriendCircleInfo OpenLetter() => player.Apply(new OpenCatLetter(0, Cat.goOutInfo.time));

    /// <summary>
    /// Offers the configured price and the current feeding time, so the request is up to date and
    /// isn't refused as already done. An unknown food id fails here with a null reference, before
    /// any action runs.
    /// </summary>
    void Feed(int food) =>
        player.Apply(new FeedCat(0, food, PetConfigInfo.OfGame.FindFoodConfig(food)!.price, Cat.foodInfo.time));

    /// <summary>A full bowl of shrimp rice yields 3 diamonds in 6 hours.</summary>
    [Theory]
    [InlineData(0, 0, 100)]
    [InlineData(2 * Hour, 0, 67)]
    [InlineData(2 * Hour + 1, 1, 67)]
    [InlineData(5 * Hour, 2, 17)]
    [InlineData(6 * Hour + 1, 3, 0)]
    [InlineData(30 * Day, 3, 0)]
    public void Cat_food_yields_diamonds_while_the_bowl_empties_evenly(int seconds, int diamonds, int foodLeft)
    {
        // The bowl falls from 100 to 0 in 6 hours, so 2 hours leave 66.7, shown as 67, and 5 hours
        // leave 16.7, shown as 17. A diamond is due every 2 hours, but only once that time has
        // been exceeded: 2 hours sharp pay 0, one second more pays 1.
        Feed(ShrimpRice);
        Assert.Equal(0, UpdateHome());
        Wait(seconds);
        // A visit that doesn't count as entering must pay as well.
        Assert.Equal(diamonds, UpdateHome(isEntering: false));
        Assert.Equal(0, UpdateHome());               // a second visit pays nothing more
        Assert.Equal((40 + diamonds, foodLeft, ShrimpRice), (Home.diamond, Cat.food, Cat.foodInfo.id));
    }

    [Fact]
    public void Cat_food_yields_all_its_diamonds_on_hourly_visits_and_when_refilled_early()
    {
        Feed(ShrimpRice);
        // The seventh visit is needed because the third diamond is due only after more than 6
        // hours. Visits every hour must not lose the part of a diamond that has built up in
        // between.
        for (int hour = 1; hour <= 7; hour++)
        {
            Wait(Hour);
            UpdateHome();
        }
        Assert.Equal(43, Home.diamond);
        Feed(ShrimpRice);
        Wait(2 * Hour + 1);
        // Feeding before the bowl is empty first settles the old meal, so the action itself
        // returns the diamond earned in 2 hours and 1 second. Then the bowl is full again.
        int diamonds = player.Apply(new FeedCat(0, ShrimpRice, 16, Cat.foodInfo.time));
        Assert.Equal(1, diamonds);
        Assert.Equal((44, 100, 500 - 3 * 16), (Home.diamond, Cat.food, Home.silverfish));
    }

    [Theory]
    [InlineData(150, 1, -3, -1)]
    [InlineData(250, 1, -4, -2)]
    [InlineData(20, 1, -2, 1)]
    [InlineData(80, 2, -4, 2)]
    [InlineData(1, 3, -1, 3)]
    public void Cat_mood_drifts_every_half_hour(int mood, int halfHours, int min, int max)
    {
        // The drift is random, so each case is sampled 300 times. Mood and update time are set
        // back for each sample, otherwise the drift would add up and leave the range of moods
        // under test.
        var changes = Enumerable.Range(0, 300).Select(_ =>
        {
            ChangeHome(home =>
            {
                home.petCatInfos[0].emotion = mood;
                home.petCatInfos[0].emotionUpdateTime = Now;
            });
            Wait(halfHours * 30 * Minute);
            UpdateHome();
            return Cat.emotion - mood;
        }).ToList();
        Assert.True(changes.Min() >= min && changes.Max() <= max && changes.Distinct().Count() > 1);
        // After a single half hour, 300 samples are enough to meet both ends of the range. Over
        // several half hours an end needs the extreme step each time, for instance -2 twice for
        // -4, so there only the bounds are checked. From mood 1 the lowest change is -1, because
        // the mood stops at 0.
        if (halfHours == 1) Assert.Equal((min, max), (changes.Min(), changes.Max()));
    }

    /// <summary>Entering restarts the current half hour of mood drift. Staying doesn't.</summary>
    [Theory]
    [InlineData(true)]
    [InlineData(false)]
    public void Cat_mood_stays_high_if_the_player_often_enters_the_pet_home(bool isEntering)
    {
        // The first visit comes before the loop, so that the half hour is counted from a known
        // moment.
        UpdateHome();
        // One day of visits, 10 minutes apart. If each of them enters, no half hour is ever
        // completed and the mood stays at 100. Otherwise every third visit completes one.
        for (int i = 0; i < 24 * 6; i++)
        {
            Wait(10 * Minute);
            UpdateHome(isEntering);
        }
        Assert.Equal(isEntering, Cat.emotion == 100);
    }

    [Fact]
    public void Cat_toy_improves_the_mood_while_it_lasts_and_keeps_the_cat_at_home()
    {
        UpdateHome();
        player.Apply(new GiveToy(0, 2, 75, 0));                                    // improves the mood by 36 in 3 hours
        // Set after the toy is given, so the mood that is read later consists of the toy's effect
        // and the drift alone.
        ChangeHome(home => home.petCatInfos[0].emotion = 0);
        // The extra second makes sure that the third half hour is over.
        Wait(90 * Minute + 1);
        UpdateHome();
        Assert.Equal((2, false, false), (Cat.toyInfo.id, PetHomeRules.IsAtHome(Cat, Now), PetHomeRules.HasLetter(Cat)));
        // Half of the toy's 3 hours give 18 of its 36 points. Three half hours of drift add
        // between -2 and +1 each, hence 12 to 21.
        Assert.InRange(Cat.emotion, 18 - 2 * 3, 18 + 3);
        Wait(90 * Minute);
        UpdateHome();
        // The toy is used up after 3 hours, and -1 stands for no toy.
        Assert.Equal(-1, Cat.toyInfo.id);
        Assert.InRange(Cat.emotion, 36 - 2 * 6, 36 + 6);
    }

    /// <param name="returnPercentages">
    /// for each visit, how likely a cat that is still away comes home, in percent
    /// </param>
    [Theory, Trait("Long", "")]
    [InlineData(1, 80, 100, 100)]
    [InlineData(3, 60, 80, 100)]
    public void Cat_comes_home_within_a_few_visits_after_its_trip_ends(int cats, params int[] returnPercentages)
    {
        const int Runs = 2000;
        var returnCounts = new int[returnPercentages.Length];
        for (int run = 0; run < Runs; run++)
        {
            // Each run gets a new home, so it doesn't depend on earlier runs, while the clock
            // simply goes on. Only the first cat is sent on a trip. The others are there because
            // their number changes how soon it returns.
            var home = new PetInfo
            {
                petCatInfos = [.. Enumerable.Range(0, cats).Select(id => new PetCatInfo { id = id })]
            };
            home.petCatInfos[0].goOutInfo.id = 3;
            home.petCatInfos[0].goOutInfo.time = Now;
            SetHome(home);
            Wait(3 * Hour);
            UpdateHome();
            Assert.False(PetHomeRules.IsAtHome(Cat, Now));                             // the trip ends in a second
            Wait(1);
            for (int visit = 0; visit < returnCounts.Length; visit++)
            {
                UpdateHome();
                // The letter is never opened here, so a cat that came home on the first visit is
                // counted again on the later ones. The counts are therefore cumulative, like the
                // expected percentages.
                if (PetHomeRules.HasLetter(Cat)) returnCounts[visit]++;
                Wait(30 * Minute + 1);
            }
        }
        for (int visit = 0; visit < returnCounts.Length; visit++)
        {
            float expected = GetExpectedPercent(visit);
            // Where the cat must be home, no run may miss it. Elsewhere 4 points leave room for
            // chance, as the standard deviation of 2000 runs is about 1 point.
            float min = returnPercentages[visit] == 100 ? 99.99f : expected - 4;
            Assert.InRange(returnCounts[visit] * 100f / Runs, min, expected + 4);
        }

        // Multiplies the chances of staying away. With 60 and 80 percent, 40 % are still away
        // after the first visit and 8 % after the second, so 92 % are expected to be home.
        float GetExpectedPercent(int visit) =>
            100 - returnPercentages[..(visit + 1)]
                .Aggregate(100f, static (percentAway, percent) => percentAway * (100 - percent) / 100);
    }

    [Fact]
    public void Cat_letter_waits_until_it_is_opened_and_pays_once()
    {
        // The story takes its user name from the account, and the stored copy its user id.
        player[Account.Class] = new { userId = "mimi", userName = "喵小侠" };
        ChangeHome(home =>
        {
            // Trip 22 leads to a mountain. It yields 2 diamonds, and costs the cat 40 silverfish.
            home.petCatInfos[0].goOutInfo = new() { id = 22, time = Now - Day, count = 5 };
            home.petCatInfos[0].money = 130;
        });
        // An unopened letter must survive many visits, and the cat must not leave on another trip
        // before it is read.
        for (int visit = 0; visit < 50; visit++)
        {
            Wait(Hour);
            UpdateHome();
            Assert.True(PetHomeRules.IsAtHome(Cat, Now) && PetHomeRules.HasLetter(Cat));
        }
        // Read just before the letter is opened, because the mood has drifted during the 50
        // visits.
        int mood = Cat.emotion;
        // Created once and sent twice. The second time it still names the old trip, which is how
        // the repetition is recognized.
        var letter = new OpenCatLetter(0, Cat.goOutInfo.time);
        var story = player.Apply(letter);
        Assert.Equal((22, "snowball", "喵小侠"), (story.outingEventId, story.collectionCode, story.userName));
        Assert.Equal((42, 90, mood + 14), (Home.diamond, Cat.money, Cat.emotion));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(letter));
        var storedStory = player.Get<PetStories>().meowFriendCircles.Single();
        Assert.Equal(("mimi", 22), (storedStory.userId, storedStory.outingEventId));
        // Opening the letter also plans the next trip, whose time then lies in the future.
        Assert.InRange(Cat.goOutInfo.time - Now, 10 * Minute, 59 * Minute);
    }

    [Fact]
    public void Item_that_the_cat_finds_is_new_once_and_keeps_its_highest_value()
    {
        int highestValue = 0, findCount = 0;
        for (int i = 0; i < 200; i++)
        {
            var story = Travel();
            // A value of 0 means that the cat has found nothing on this trip.
            if (story.collectionValue == 0) continue;
            findCount++;
            Assert.Equal(findCount == 1, story.isNew);
            // A rise needs an earlier find with a lower value, so neither the first find nor an
            // equal one counts. The comparison uses the highest value before this trip, which is
            // why it is updated only afterwards.
            Assert.Equal(findCount > 1 && story.collectionValue > highestValue, story.isRise);
            highestValue = Math.Max(highestValue, story.collectionValue);
            Assert.Equal(highestValue, Home.collections.Single().value);
        }
        // 65 % of 200 trips are 130. The bounds lie more than four standard deviations of about 7
        // away, so chance rarely breaks them.
        Assert.InRange(findCount, 100,
            160);                               // the cat finds something on 65 % of these trips
    }

    [Fact]
    public void Oldest_cat_stories_are_deleted_when_the_row_is_full()
    {
        var days = Enumerable.Range(1, 3000);
        // The stories live in the same row as the home, so the row is read here as a different
        // type. 3000 stories are more than it may hold, and the next new one triggers the
        // deletion.
        player.Row(PetInfo.Class).As<PetStories>().meowFriendCircles =
            [.. days.Select(static day => new PetMeowFriendCircleInfo { timeStamp = day, userName = "喵小侠" })];
        long newestTime = Travel().timeStamp;
        var stories = player.Get<PetStories>().meowFriendCircles;
        // The stories that remain must be the newest ones without a gap, in their old order, with
        // the new one at the end.
        Assert.Equal([.. days.TakeLast(stories.Count - 1), newestTime],
            stories.Select(static story => story.timeStamp));
        // The upper bound shows that the row was shortened, the lower one that no more was deleted
        // than needed.
        Assert.InRange(player.Row(PetInfo.Class).ToString().Length, 30_000, 50_000);
    }

    /// <summary>Sends the cat to the harbour and back, and opens its letter.</summary>
    PetMeowFriendCircleInfo Travel()
    {
        ChangeHome(home => home.petCatInfos[0].goOutInfo = new() { id = 0, time = Now, count = 5 });
        Wait(4 * Hour);
        // This single visit must bring the cat home, because the letter is opened right after it.
        UpdateHome();
        return OpenLetter();
    }

    /// <summary>
    /// The cat reaches the next level when it has finished all four books, whatever their order. Because of rounding,
    /// its growth may then be slightly less than the level requires.
    /// </summary>
    [Fact, Trait("Long", "")]
    public void Cat_grows_up_whatever_the_order_of_its_books()
    {
        for (int seed = 0; seed < 100; seed++)
        {
            SetHome(NewHome);
            // Enough money that the price never decides which book can be read.
            ChangeHome(static home => home.goldfish = 1_000_000);
            // The seed fixes the order of the books, so a failure can be repeated.
            var random = new Random(seed);
            while (!PetConfigInfo.IsGrownUp(Cat.level))
            {
                // A book without a price can't be read at this level any more. If none is left
                // before the cat has grown up, it is stuck, and the next assertion fails.
                int[] books = [.. Enumerable.Range(0, 4).Where(book => PetHomeRules.GetBookPrice(Cat, book) != null)];
                Assert.NotEmpty(books);
                int book = books[random.Next(books.Length)];
                int level = Cat.level;
                int reward = player.Apply(new ReadBook(0, level, book, Cat.bookStage[book]));
                // A reward is paid exactly when the level rises. Rounding must not push the growth
                // below 0 when a level is left slightly too early.
                Assert.Equal((Cat.level > level, true), (reward > 0, Cat.growthValue >= 0));
            }
            // Of the 19 steps up, nine pay 10 diamonds and ten pay 20, which makes 330 with the
            // first 40.
            Assert.Equal((19, 40 + 9 * 10 + 10 * 20), (Cat.level, Home.diamond));
            Assert.Equal(0, PetHomeRules.AffordableBooks(Cat, int.MaxValue));
            Assert.Equal(10000, PetConfigInfo.GetCatNextLevelXP(Cat.level));
            Assert.Equal(4, Home.homeLevel);
            Assert.Null(PetConfigInfo.OfGame.GetHomeUnlock((int)MathF.Round(Home.homeGrowthValue)));
        }
    }

    /// <summary>A server that runs inside the client uses the device's clock, which the player can change.</summary>
    [Fact]
    public void Pet_home_pays_nothing_twice_when_the_clock_jumps()
    {
        UpdateHome();
        Feed(ShrimpRice);
        player.Apply(new GiveToy(0, 0, 30, 0));
        ChangeHome(home => home.petCatInfos[0].goOutInfo = new() { id = 2, time = Now });
        Wait(2 * Hour + 1);
        Assert.Equal(1, UpdateHome());
        int letterDiamonds = 0;
        // The jumps lead 30 days ahead, back again, 400 days into the past and back again. Meal,
        // toy and trip thus get times that lie far behind or ahead of the clock.
        foreach (int jump in (int[])[30 * Day, -30 * Day, -400 * Day, 400 * Day])
        {
            Wait(jump);
            UpdateHome();
            if (PetHomeRules.HasLetter(Cat))
                letterDiamonds += PetConfigInfo.OfGame.FindGoOutEventConfig(OpenLetter().outingEventId)!.diamond;
            // The meal pays its 3 diamonds once, however often its time passes again. Letters are
            // a separate income, so their configured diamonds are added.
            Assert.Equal(43 + letterDiamonds, Home.diamond);
        }
        Wait(-30 * Day);                                                   // the pet home works after all these jumps
        UpdateHome();
        Feed(0);
        int stories = 0;
        for (int hour = 0; hour < 24; hour++)
        {
            Wait(Hour);
            UpdateHome();
            if (!PetHomeRules.HasLetter(Cat)) continue;
            OpenLetter();
            stories++;
        }
        Assert.InRange(stories, 2, 6);
        // letterDiamonds isn't increased in the loop above, so the new meal and the new letters
        // must have raised the balance beyond it.
        Assert.True(Home.diamond > 43 + letterDiamonds);
    }

    /// <summary>The clock was a year ahead for one evening.</summary>
    [Fact]
    public void Cat_mood_returns_when_a_clock_that_was_ahead_is_corrected()
    {
        ChangeHome(static home => home.petCatInfos[0].emotion = 150);
        UpdateHome();
        Wait(365 * Day);
        UpdateHome();
        Assert.Equal(0, Cat.emotion);
        // A second visit while the clock is still ahead. The earlier mood must outlast this one
        // too, not just the first visit after the jump.
        Wait(Hour);
        UpdateHome();
        Wait(-365 * Day);
        UpdateHome();
        // Only the short time that really passed may count, so the mood returns to nearly 150 and
        // not to the 0 that the year had left.
        Assert.InRange(Cat.emotion, 140, 150);
        Wait(2 * Day);
        UpdateHome();
        Assert.InRange(Cat.emotion, 0, 100);
    }

    [Fact]
    public void Pet_home_rejects_invalid_actions_without_changes()
    {
        UpdateHome();
        Feed(ShrimpRice);
        player.Apply(new GiveToy(0, 0, 30, 0));
        player.Apply(new GivePocketMoney(0, 20, 0));
        // Taken after the valid actions. The refused ones must leave the row exactly like this.
        string before = player.Row(PetInfo.Class).ToString();
        long feedingTime = Cat.foodInfo.time;
        Wait(10 * Minute);
        // These requests come from another device, which doesn't know yet what the player has done on this one.
        AssertRefused(CloudError.AlreadyDone, new FeedCat(0, ShrimpRice, 16, Last: 0));
        AssertRefused(CloudError.AlreadyDone, new GiveToy(0, 1, 50, Last: 0));
        AssertRefused(CloudError.AlreadyDone, new GivePocketMoney(0, 20, Had: 0));
        AssertRefused(CloudError.AlreadyDone, new OpenCatLetter(0, Cat.goOutInfo.time));      // there is no letter
        AssertRefused(CloudError.AlreadyDone, new ReadBook(0, 0, 0, Stage: 1));
        AssertRefused(CloudError.InsufficientBalance, new GivePocketMoney(0, 10_000, 20));
        AssertRefused(CloudError.InsufficientBalance, new ReadBook(0, 0, 0, 0));
        // Apart from the invalid number, these requests are up to date, with the current feeding
        // or toy time. Otherwise they could be refused as already done, and the number would never
        // be tested.
        foreach (int invalidNumber in (int[])[-1, 7, int.MinValue, int.MaxValue])
        {
            AssertRefused(CloudError.BadRequest, new FeedCat(invalidNumber, 0, 0, feedingTime));
            AssertRefused(CloudError.BadRequest, new FeedCat(0, invalidNumber, 0, feedingTime));
            AssertRefused(CloudError.BadRequest, new FeedCat(0, ShrimpRice, invalidNumber, feedingTime));
            AssertRefused(CloudError.BadRequest, new GiveToy(0, invalidNumber, 0, Cat.toyInfo.time));
            AssertRefused(CloudError.BadRequest, new ReadBook(0, 0, invalidNumber, 0));
        }
        // An amount that is too large counts as InsufficientBalance, as shown above, so only zero
        // and negative amounts belong here.
        foreach (int invalidNumber in (int[])[0, -5, int.MinValue])
            AssertRefused(CloudError.BadRequest, new GivePocketMoney(0, invalidNumber, 20));
        Assert.Equal(before, player.Row(PetInfo.Class).ToString());
    }

    /// <summary>
    /// The action is the same on both sides and can't make the comparison fail. It is there so that
    /// a failure message names the request.
    /// </summary>
    void AssertRefused<T>(int code, PlayerAction<T> action) =>
        Assert.Equal((code, action), (player.GetRefusal(action), action));

    [Fact]
    public void Pet_home_repairs_invalid_values_in_old_rows()
    {
        // Stored as raw JSON, so that nulls, missing fields and impossible numbers reach the rules
        // as they would from a saved row.
        player[PetInfo.Class] = JsonSerializer.Deserialize<JsonElement>("""
            { "diamond": -5, "homeLevel": -3, "dicePosition": -7,
              "collections": [null, { "code": null }, { "code": "gone", "value": 7 }],
              "cats": [null, { "id": 99 },
                { "id": 0, "level": 77, "food": -3, "bookStage": [9], "career": null, "goOutInfo": null,
                  "foodInfo": { "id": 1, "count": 2000000000 },
                  "toyInfo": { "id": 1234, "time": 9000000000000000000 } }] }
            """);
        UpdateHome();
        Assert.Equal((2, 19, 0), (Home.diamond, Cat.level, Cat.food));       // the meal yields no more than its maximum
        Assert.Equal((-1, -1, 4, 2), (Cat.foodInfo.id, Cat.toyInfo.id, Cat.bookStage.Count, Home.petCatInfos.Count));
        // The entries that are null or have no code are dropped, while one with a code is kept
        // even if its item is unknown.
        Assert.Equal("gone", Home.collections.Single().code);
        // The roll must be accepted, although the row was stored with a negative position.
        player.Apply(new RollDice(Home.dicePosition, 1));
    }
}

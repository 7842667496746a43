/*
 * Tests the rules of the pet home without a screen or server: meals, moods, toys, outings,
 * letters, finds, study and prizes. Each test shares one record, one clock and one cat with the
 * household built on them; a test moves the clock by changing a field, then calls a single step or
 * Refresh and reads the results from the record. The constructor opens a household with a fixed
 * seed, and tests that need another record or random source set it up first and then open again.
 */
using System.Text.Json;
using Velmora.Client.PetHome;
using static Velmora.Client.PetHome.CardRarityEnum;

namespace Velmora.Client.Tests.PetHome;

public sealed class HouseholdTests
{
    const int Minute = 60, Hour = 3600, Day = 24 * Hour;

    /// <summary>
    /// The household gets a function that reads this field, so adding seconds here moves its time
    /// on without rebuilding it.
    /// </summary>
    long now = 1_800_000_000;
    PetInfo info = PetInfo.NewHome;
    Household home = null!;
    PetCatInfo cat = null!;

    public HouseholdTests() => Open(seed: 1);

    /// <summary>
    /// Builds a household on the current record, so a test that replaces the record must do so
    /// before this call. The cat is fetched again here because the one held before may belong to
    /// the previous record.
    /// </summary>
    void Open(int seed)
    {
        home = new(info, () => now, new Random(seed));
        cat = home.Cats[0];
    }

    /// <summary>A full bowl that yields 20 diamonds in 10 hours.</summary>
    [Theory]
    [InlineData(0, 0, 100)]
    [InlineData(29 * Minute, 0, 96)]
    [InlineData(30 * Minute + 1, 1, 95)]
    [InlineData(5 * Hour + Minute, 10, 50)]
    [InlineData(10 * Hour + 1, 20, 0)]
    [InlineData(30 * Day, 20, 0)]
    public void A_bowl_yields_its_diamonds_and_empties_evenly(int seconds, int diamonds, int left)
    {
        // Twenty diamonds in ten hours make one per half hour, and the bowl loses 100 in 600
        // minutes, rounded up. After 29 minutes 95.2 are left, which counts as 96, and no diamond
        // is due; a second past 30 minutes gives 95 and the first diamond. The 40 in the check is
        // what a new home starts with.
        var tables = new PetConfigInfo();
        tables.ReadConfigInfo("""{ "cats": [{ "id": 0 }], "foods": [{ "id": 0, "minValue": 20, "maxValue": 20, "duration": 10 }] }""");
        home = new(info, () => now, new Random(1), tables);
        home.Feed(cat, tables.petConfigData.foods[0]);
        for (int looks = 1; looks <= 3; looks++)                       // however often he looks
        {
            home.FoodStep();
            // Only the first look happens at feeding time. The second covers the whole span at
            // once, and the third, at the same moment, must pay nothing more.
            if (looks == 1) now += seconds;
        }
        Assert.Equal((40 + diamonds, left, 0), (info.diamond, cat.food, cat.foodInfo.id));
    }

    /// <summary>
    /// The bounds are sums over the half hours: a mood of 80 moves by -2 to 1 in one of them, so by
    /// -4 to 2 in two. A mood of 1 can lose only 1, because it stops at zero.
    /// </summary>
    [Theory]
    [InlineData(150, 1, -3, -1)]
    [InlineData(250, 1, -4, -2)]
    [InlineData(20, 1, -2, 1)]
    [InlineData(80, 2, -4, 2)]
    [InlineData(1, 3, -1, 3)]
    public void A_mood_drifts_by_the_half_hour(int mood, int halfHours, int least, int most)
    {
        var seen = Enumerable.Range(0, 300).Select(seed =>
        {
            (cat.emotion, cat.emotionUpdateTime) = (mood, now);
            // The same start is replayed with another random source for each seed, so the 300
            // results show the spread of the drift.
            Open(seed);
            now += halfHours * 30 * Minute;
            home.MoodStep();
            return cat.emotion - mood;
        }).ToList();
        Assert.True(seen.Min() >= least && seen.Max() <= most && seen.Distinct().Count() > 1);
        // The exact ends are required only for a single half hour; over several, the extreme needs
        // the same extreme draw each time and may be missing.
        if (halfHours == 1) Assert.Equal((least, most), (seen.Min(), seen.Max()));
    }

    [Fact]
    public void A_new_cat_stays_happy_and_a_short_while_counts_for_nothing()
    {
        home.Refresh();
        Assert.Equal(100, cat.emotion);
        // The twenty steps add up to 200 minutes, more than six half hours, but each one is
        // shorter than a half hour, so none may move the mood.
        for (int i = 0; i < 20; i++)
        {
            now += 10 * Minute;
            home.MoodStep();
        }
        Assert.Equal(100, cat.emotion);
    }

    [Fact]
    public void A_toy_lifts_the_mood_within_its_hours_and_keeps_her_at_home()
    {
        var toy = home.Config.petConfigData.toys[2];                   // 36 in 3 hours
        home.Refresh();
        // An outing is due in a minute, well within the toy's three hours.
        cat.goOutInfo.time = now + Minute;
        Assert.True(home.Play(cat, toy));
        (cat.emotion, now) = (0, now + 90 * Minute + 1);
        // Half of the toy's time has passed and the mood was set to 0, so the 18 is half of its 36
        // and nothing else.
        home.ToyStep();
        Assert.Equal((18, 2), (cat.emotion, cat.toyInfo.id));
        home.Refresh();
        Assert.False(home.IsAtHome(cat) || home.HasLetter(cat));
        now += 90 * Minute;
        home.ToyStep();
        Assert.Equal(-1, cat.toyInfo.id);
        Assert.InRange(cat.emotion, 18 - 2 * 3, 36 + 3);
    }

    [Theory]
    [InlineData(1, 80, 100, 100)]
    [InlineData(3, 60, 80, 100)]
    public void She_comes_back_after_three_hours_at_one_of_a_few_looks(int cats, params int[] percent)
    {
        // With 4000 lives the share that is back strays from its expected value by less than one
        // percentage point as a rule, so a margin of 3 leaves room for chance.
        const int Lives = 4000;
        var back = new int[percent.Length];
        for (int seed = 0; seed < Lives; seed++)
        {
            // Every life starts with a fresh record whose first cat has just gone out. Open then
            // picks up that cat, so her outing has to be set before it.
            info = new() { petCatInfos = [.. Enumerable.Range(0, cats).Select(id => new PetCatInfo { id = id })] };
            cat = info.petCatInfos[0];
            (cat.goOutInfo.id, cat.goOutInfo.time) = (3, now);
            Open(seed);
            now += 3 * Hour;
            home.Refresh();
            Assert.False(home.IsAtHome(cat));                           // not a second earlier
            now++;
            for (int look = 0; look < back.Length; look++)
            {
                home.Refresh();
                // An unopened letter stays, so each look also counts the cats that came back at an
                // earlier one.
                if (home.HasLetter(cat)) back[look]++;
                now += 30 * Minute + 1;
            }
        }
        // Where a look brings her back for certain, 99.99 allows no exception, as 3999 of 4000 is
        // only 99.975.
        for (int look = 0; look < back.Length; look++) Assert.InRange(back[look] * 100f / Lives, percent[look] == 100 ? 99.99f : ByNow(look) - 3, ByNow(look) + 3);

        // Multiplies the chances of still being out and takes the rest from 100. With 60 and 80,
        // 40 in 100 are out after the first look and 8 after the second, so 92 are back.
        float ByNow(int look) => 100 - percent[..(look + 1)].Aggregate(100f, static (out_, chance) => out_ * (100 - chance) / 100);
    }

    [Fact]
    public void A_letter_waits_until_it_is_opened_and_pays_once()
    {
        cat.goOutInfo = new() { id = 22, time = now - Day, count = 5 };             // the mountain: 2 diamonds, for 40 of her money
        cat.money = 130;
        for (int visit = 0; visit < 50; visit++)
        {
            now += Hour;
            home.Refresh();
            Assert.True(home.IsAtHome(cat) && home.HasLetter(cat));
        }
        // Fifty hours may have changed the mood, so it is read right before the letter is opened
        // and only the letter's own 14 is measured.
        int mood = cat.emotion;
        var story = home.OpenLetter(cat)!;
        Assert.Equal((22, "snowball", 42, 90, mood + 14), (story.outingEventId, story.collectionCode, info.diamond, cat.money, cat.emotion));
        Assert.Null(home.OpenLetter(cat));
        Assert.Equal(42, info.diamond);
        Assert.Same(story, info.meowFriendCircles.Single());
        Assert.InRange(cat.goOutInfo.time - now, 10 * Minute, 59 * Minute);
    }

    [Fact]
    public void A_find_is_new_once_and_its_value_only_rises()
    {
        int best = 0, found = 0;
        for (int i = 0; i < 200; i++)
        {
            cat.goOutInfo = new() { id = 0, time = now, count = 5 };
            now += 4 * Hour;
            home.Refresh();
            var story = home.OpenLetter(cat)!;
            if (story.collectionValue == 0) continue;
            // The left side runs first and raises the count, so the first find is new but no rise,
            // and later ones are a rise only above the best value so far.
            Assert.Equal((found++ == 0, found > 1 && story.collectionValue > best), (story.isNew, story.isRise));
            best = Math.Max(best, story.collectionValue);
            Assert.Equal(best, info.collections.Single().value);
        }
        Assert.InRange(found, 100, 160);                                // 65 in 100
    }

    /// <summary>The sums of fractions end a hair below some levels, depending on the order.</summary>
    [Fact]
    public void Every_cat_grows_up_in_whatever_order_she_reads()
    {
        for (int seed = 0; seed < 1000; seed++)
        {
            (info, var order) = (PetInfo.NewHome, new Random(seed));
            Open(seed);
            while (!PetConfigInfo.IsGrownUp(cat.level))
            {
                info.goldfish = 1_000_000;
                // A book without a price cannot be studied now. The list may not be empty before
                // she is grown up, or she would be stuck at her level.
                int[] open = [.. Enumerable.Range(0, 4).Where(book => Household.Price(cat, book) != null)];
                Assert.NotEmpty(open);
                Assert.True(home.Study(cat, open[order.Next(open.Length)]));
                Assert.True(cat.growthValue >= 0);
            }
            // Nine rewards of 10 and ten of 20 belong to the 19 levels. Grown up, she can study
            // nothing, however many goldfish are left.
            Assert.Equal((19, 40 + 9 * 10 + 10 * 20, 0, false), (cat.level, info.diamond, home.AffordableBooks(cat), home.Study(cat, 0)));
            Assert.Equal((10000, 4, null), (PetConfigInfo.GetCatNextLevelXP(cat.level), info.homeLevel, home.Config.GetHomeTips((int)MathF.Round(info.homeGrowthValue))));
        }
    }

    [Fact]
    public void A_clock_that_jumps_pays_nothing_twice()
    {
        home.Refresh();
        home.Feed(cat, home.Config.petConfigData.foods[2]);             // 3 diamonds in 6 hours
        home.Play(cat, home.Config.petConfigData.toys[0]);
        (cat.goOutInfo, now) = (new() { id = 2, time = now }, now + 2 * Hour + 1);
        home.Refresh();
        Assert.Equal(41, info.diamond);
        // The meal has paid one of its three diamonds by now. The first jump ends it and pays the
        // other two, making 43, and no later jump may pay them again.
        foreach (int jump in (int[])[30 * Day, -30 * Day, -400 * Day, 400 * Day])
        {
            var before = (info.silverfish, info.goldfish, cat.money);
            now += jump;
            home.Refresh();
            home.OpenLetter(cat);
            Assert.Equal(43, info.diamond);
            Assert.True(info.silverfish >= before.silverfish && info.goldfish >= before.goldfish && cat.money >= before.money);
        }
        // The four jumps cancel out, so the clock now stands 30 days before the moment they began,
        // behind times that have already been recorded.
        now -= 30 * Day;                                                // and life goes on
        home.Refresh();
        Assert.True(home.Feed(cat, home.Config.petConfigData.foods[0]));
        int stories = info.meowFriendCircles.Count;
        for (int hour = 0; hour < 24; hour++)
        {
            now += Hour;
            home.Refresh();
            home.OpenLetter(cat);
        }
        Assert.InRange(info.meowFriendCircles.Count - stories, 2, 6);
        Assert.True(info.diamond > 43);
    }

    [Fact]
    public void Balances_end_where_their_field_does_and_at_nothing()
    {
        info.diamond = int.MaxValue;
        info.goldfish = int.MaxValue;
        info.silverfish = int.MaxValue;
        info.homeLevel = 300;
        for (int i = 0; i < 100; i++)
        {
            // A prize still reports an amount above zero when the balance is full, while the
            // balance stays at its limit instead of overflowing to a negative number.
            foreach (var kind in (CardRarityEnum[])[GoldFishLot, GoldFishPlenty, SilverFish, Diamond]) Assert.True(home.PayPrize(kind, 20) > 0);
            Assert.Equal((int.MaxValue, int.MaxValue, int.MaxValue), (info.diamond, info.goldfish, info.silverfish));
        }
        (info.goldfish, info.homeLevel) = (100, 0);
        int position = 3;                                               // right before the bones
        while (home.Roll(position, 1)!.Kind != GoldFishLoss) info.goldfish = 100;
        Assert.Equal(0, info.goldfish);
        info.diamond = 1;
        Assert.Null(home.Roll(position, 2));
        Assert.Equal(1, info.diamond);
    }

    [Theory]
    [InlineData(150, 1, 2, 3, 5, 10, 1)]
    [InlineData(9, 1, 2, 1)]
    [InlineData(500, 5, 10, 20, 1, 2)]
    public void Who_has_more_plays_for_more(int diamonds, params int[] multiples)
    {
        info.diamond = diamonds;
        // Pairs each multiple with its successor. With 9 diamonds the choice goes from 1 to 2 and
        // back to 1; with 150 it climbs to 10 before it starts over.
        foreach (var (now, next) in multiples.Zip(multiples[1..])) Assert.Equal(next, home.NextMultiple(now));
    }

    [Fact]
    public void Nonsense_in_the_record_counts_as_none()
    {
        info = JsonSerializer.Deserialize<PetInfo>("""
            { "diamond": -5, "homeLevel": -3, "meowFriendCircles": [null], "collections": [null, { "code": null }, { "code": "gone", "value": 7 }], "petCatInfos": [null, { "id": 99 },
              { "id": 0, "level": 77, "food": -3, "bookStage": [9], "career": null, "goOutInfo": null, "foodInfo": { "id": 1, "count": 2000000000 }, "toyInfo": { "id": 1234, "time": 9000000000000000000 } }] }
            """, CloudJson.Options)!;
        Open(seed: 1);
        home.Refresh();
        home.OpenLetter(cat);
        // The negative balance counts as 0 and the meal, despite its huge count, adds only 2. The
        // level is cut from 77 to 19.
        Assert.Equal((0, 2, 19, 0), (cat.id, info.diamond, cat.level, cat.food));      // no more than such a meal ever gives
        // The null cat is dropped, while the one with the unknown id 99 stays in the record but is
        // passed over as the first cat.
        Assert.Equal((-1, -1, 4, 2), (cat.foodInfo.id, cat.toyInfo.id, cat.bookStage.Count, info.petCatInfos.Count));
        Assert.Equal("gone", info.collections.Single().code);
    }
}

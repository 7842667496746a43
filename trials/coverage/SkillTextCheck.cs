using System.Globalization;
using System.Runtime.CompilerServices;
using System.Text.RegularExpressions;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Compares the description of each skill with what happens when a hero uses it. Every amount, percentage, duration and
/// control state in the text must be observed, and the text must say how long a control state lasts.
/// </summary>
static unsafe partial class SkillTextCheck
{
    public const int Passive = 3;

    const int Level = 8, SkillLevel = 3, Ticks = 20 * MatchPlan.TickRate;

    static readonly FpVec2 Middle = new(-11, 5);

    static readonly (Regex Word, string How)[] holds =
    [
        (new(@"\bslow(s|ed| of)\b"), Measures.Slow), (new(@"\bstun"), nameof(PlayerState.Stunned)),
        (new(@"\broots\b"), nameof(PlayerState.Unmovable))
    ];

    static readonly string[] counts = ["two", "three", "four", "five", "six"];

    [GeneratedRegex(@"(?<amount>[\d.]+) \(\+(?<more>[\d.]+)% of his maximum health\)|(?<seconds>[\d.]+) s\b|(?<part>half|quarter) (a )?second" +
        @"|(?<share>[\d.]+)%|(?<least>\d+)!(?= [a-z ]+, more)|(?<amount>\d+)!|\b(?<count>two|three|four|five|six)\b|\d[\d.]*")]
    private static partial Regex Claims { get; }

    public static IEnumerable<string> FindWrongTexts(Content content) =>
        content.Heroes.AsParallel().AsOrdered().SelectMany(hero => FindWrongTexts(content, hero).ToArray());

    static IEnumerable<string> FindWrongTexts(Content content, HeroInfo hero)
    {
        for (int skill = 0; skill < hero.Skills.Length; skill++)
        {
            var near = Play(content, hero, skill, isAlone: false, out int number, out Fp health);
            var alone = Play(content, hero, skill, isAlone: true, out _, out _);
            string text = TextOf(hero, skill);
            foreach (Match claim in Claims.Matches(text.Replace("{0}%", number + "%").Replace("{0} (", number + " (")
                .Replace("{0}", number + "!")))
                if (!(skill == Passive && claim.Groups["share"].Success
                    ? PassiveCases.ShowsShare(content, hero, ParseNumber(claim, "share") / 100)
                    : IsTrue(near, claim, health.ToDouble()) || IsTrue(alone, claim, health.ToDouble())
                        || skill == Passive && HasCase(content, hero, claim)))
                    yield return $"{hero.Folder}: \"{text}\" ({number}), but {claim.Value.TrimEnd('!')} isn't observed";
            if (skill == Passive) continue;
            foreach (var (word, how) in holds)   // text after a semicolon needs the hero's other skills
                if (word.IsMatch(text.Split(';')[0]) && !near.Held.Contains(how))
                    yield return $"{hero.Folder}: \"{text}\", but nobody is {how.ToLowerInvariant()}";
            if (text.Contains("grow with")) continue;
            var told = Claims.Matches(text).Where(static claim => claim.Groups["seconds"].Success)
                .Select(static claim => ParseNumber(claim, "seconds")).ToArray();
            foreach (var how in near.Held)
                if (!how.Any(seen => told.Any(time => Measures.IsAsLong(seen, time))))
                    yield return $"{hero.Folder}: \"{text}\" doesn't say that \"{how.Key}\" lasts {how.Max():0.0#} s";
        }
    }

    public static string TextOf(HeroInfo hero, int skill) =>
        File.ReadLines(Path.Combine(DataFolder.Find(), "heroes", hero.Folder, "words.tsv"))
            .Select(static line => line.Split('\t'))
            .First(row => row[0] == hero.Skills[skill].Name + "描述")[2];

    /// <summary>
    /// Whether the passive's own case shows a number. A scene may not, if the passive needs many hits, many levels or
    /// low health.
    /// </summary>
    static bool HasCase(Content content, HeroInfo hero, Match claim) =>
        claim.Groups.Values.Skip(1).All(static group => !group.Success)
        && PassiveCases.KindOf(content, hero) is var kind
        && (kind is PassiveAbilityData.REACTIVEARMOR or PassiveAbilityData.GROW
            || PassiveCases.Shows(content, kind, double.Parse(claim.ValueSpan, CultureInfo.InvariantCulture)));

    static bool IsTrue(Measures measures, Match claim, double health) =>
        claim.Groups["part"] is { Success: true, Value: var part } ? measures.HasSeconds(part == "half" ? 0.5 : 0.25)
        : claim.Groups["seconds"].Success ? measures.HasSeconds(ParseNumber(claim, "seconds"))
        : claim.Groups["count"] is { Success: true, Value: var count }
            ? measures.HasCount(Array.IndexOf(counts, count) + 2)
        : claim.Groups["share"].Success ? measures.HasShare(ParseNumber(claim, "share") / 100)
        : claim.Groups["least"].Success ? measures.HasMore(ParseNumber(claim, "least"))
        : claim.Groups["more"].Success
            ? measures.HasAmount(ParseNumber(claim, "amount") + ParseNumber(claim, "more") / 100 * health)
        : claim.Groups["amount"].Success && measures.HasAmount(ParseNumber(claim, "amount"));

    static double ParseNumber(Match claim, string name) =>
        double.Parse(claim.Groups[name].ValueSpan, CultureInfo.InvariantCulture);

    /// <summary>
    /// Plays a scene: the hero uses the skill, attacks, repeats the skill, and later uses all skills. Aiming is
    /// automatic.
    /// </summary>
    /// <param name="isAlone">whether no enemies are nearby; the hero then uses the skill only once</param>
    static Measures Play(Content content, HeroInfo hero, int skill, bool isAlone, out int number, out Fp health)
    {
        var config = content.NewConfig();
        (config.MatchModeType, config.TotalField) = (MatchModeType.Practice, 3);
        using var kept = new RewindableMatch(new(new MatchRules(), content.Assets, config, Players: 4, Seed: 1));
        var frame = kept.Verified;
        foreach (var entity in frame.All()) frame.Destroy(entity);
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        frame.Global.Status = GamePlayStatus.Game;
        int distance = isAlone ? 40 : 2;
        var user = Place(frame, hero, 0, 0, new(0, 0));
        var opponent = Place(frame, content.Heroes[2], 1, 1, new(distance, 0));
        Place(frame, content.Heroes[0], 2, 0, new(-1, 1));
        Place(frame, content.Heroes[3], 3, 1, new(distance + 1, 1));
        if (skill != Passive) frame.Remove<PassiveAbility>(user);

        ref var stats = ref frame.Get<CharacterData>(user).BaseStats;
        (number, health) = (hero.Skills[skill].NumberFor(stats, SkillLevel), stats.Health.MaxValue);
        var (measures, input) = (new Measures(), new TickInput());
        kept.Events.Subscribe<EventChangesHealth>(measures, change => measures.RecordHealthChange(frame, change));
        for (int tick = 0; tick < Ticks; tick++)
        {
            int button = Press(tick / (double)MatchPlan.TickRate, skill == Passive ? 1 : skill + 1, isAlone);
            input.Slots[0].Input = Unsafe.BitCast<Input, UInt128>(new Input { skillId = (byte)button });
            if (tick == MatchPlan.TickRate / 2)
                new SkillObject { Target = user, Owner = opponent, Damage = -100,
                    Position = frame.Get<Transform2D>(user).Position }
                    .Spawn(frame, new(AssetId.Of("equipment/hit_true")));
            kept.Run(input);
            measures.Record(frame, isOwnSkill: tick < AllSkills * MatchPlan.TickRate);
        }
        return measures;
    }

    const int Attack = 4, AllSkills = 10;

    static int Press(double second, int own, bool isAlone) => second switch
    {
        0.05 => own,
        _ when isAlone => 0,
        1 => Attack,
        1.5 => own,
        >= AllSkills when second % 1 == 0 => 1 + (int)second % 4,
        _ => 0,
    };

    static EntityRef Place(Frame frame, HeroInfo hero, int slot, int team, FpVec2 at)
    {
        HeroCreation.CreateHero(frame, hero.Prototype, slot, team, ai: false, slot / 2, default, default);
        var entity = HeroMovementSystem.GetHeroEntity(frame, slot);
        frame.Remove<AiConfig>(entity);
        if (slot > 0) frame.Remove<PassiveAbility>(entity);
        frame.Get<Transform2D>(entity).Position = Middle + at;
        ref var unit = ref frame.Get<CharacterData>(entity);
        unit.Level = Level;
        unit.InputInfo.Skill1Level = unit.InputInfo.Skill2Level = unit.InputInfo.Skill3Level = SkillLevel;
        ref var stats = ref unit.BaseStats;
        stats.PhysicalResistance = stats.MagicResistance = new() { MaxValue = 1000 };
        stats.HealthRegen = stats.CriticalHitProbability = default;
        if (slot > 0) stats.Health = new() { MaxValue = 40000, Value = slot == 2 ? 10000 : 40000 };
        return entity;
    }
}

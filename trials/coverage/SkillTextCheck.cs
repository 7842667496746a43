/*
 * Checks skill descriptions against simulated fights and yields a message for each mismatch. For
 * each skill of a hero, Play runs one scene with enemies close and one with them far away, and
 * collects Measures from both. Claims splits the description into single claims, which IsObserved
 * looks up in these measures; for the passive, PassiveCases can supply the proof instead. Control
 * words and the durations of control states are then compared with the first scene only. Heroes
 * are checked in parallel, so the Content that they share must not be edited meanwhile.
 */
using System.Globalization;
using System.Runtime.CompilerServices;
using System.Text.RegularExpressions;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Compares the description of each skill with what happens when a hero uses the skill. Every amount, percentage,
/// duration and control state in the text must be observed. The text must also say how long each control state lasts.
/// </summary>
static unsafe partial class SkillTextCheck
{
    /// <summary>Index of the passive among a hero's skills.</summary>
    public const int Passive = 3;

    /// <summary>
    /// SkillLevel is used both to calculate the number for the text and to play the heroes, so the
    /// two belong together.
    /// </summary>
    const int Level = 8, SkillLevel = 3, Ticks = 20 * MatchPlan.TickRate;

    static readonly FpVec2 Middle = new(-11, 5);

    /// <summary>Words in descriptions, and the control states that they promise.</summary>
    static readonly (Regex Word, string State)[] controlWords =
    [
        (new(@"\bslow(s|ed| of)\b"), Measures.Slow), (new(@"\bstun"), nameof(PlayerState.Stunned)),
        (new(@"\broots\b"), nameof(PlayerState.Unmovable))
    ];

    /// <summary>
    /// The position plus 2 is the number: "three" is at 1 and means 3. Claims must list the same
    /// words, because IndexOf returns -1 for others, which would count as 1.
    /// </summary>
    static readonly string[] counts = ["two", "three", "four", "five", "six"];

    /// <summary>
    /// Alternatives are tried from left to right, so the specific ones come first. Without the
    /// first one, "200 (+5% of his maximum health)" would fall apart into a bare 200 and a share of
    /// 5%. The last one sets no named group, which is how HasCase recognizes a bare number.
    /// </summary>
    [GeneratedRegex(
        @"(?<amount>[\d.]+) \(\+(?<more>[\d.]+)% of his maximum health\)|"   // 200 (+5% of his maximum health)
        + @"(?<seconds>[\d.]+) s\b|"                                         // 1.5 s
        + @"(?<part>half|quarter) (a )?second|"                              // half a second
        + @"(?<share>[\d.]+)%|"                                              // 20%
        + @"(?<least>\d+)!(?= [a-z ]+, more)|"                               // 200! damage, more if …
        + @"(?<amount>\d+)!|"                                                // 200!
        + @"\b(?<count>two|three|four|five|six)\b|"                          // three
        + @"\d[\d.]*")]                                                      // any other number
    private static partial Regex Claims { get; }

    /// <summary>
    /// ToArray completes a hero's checks inside the parallel step, and AsOrdered keeps the messages
    /// in the order of the heroes.
    /// </summary>
    public static IEnumerable<string> FindWrongTexts(Content content) =>
        content.Heroes.AsParallel().AsOrdered().SelectMany(hero => FindWrongTexts(content, hero).ToArray());

    static IEnumerable<string> FindWrongTexts(Content content, HeroInfo hero)
    {
        for (int skill = 0; skill < hero.Skills.Length; skill++)
        {
            // A claim passes if either scene shows it, so an effect that appears only without
            // enemies nearby still counts.
            var withEnemies = Play(content, hero, skill, isAlone: false, out int number, out Fp maxHealth);
            var withoutEnemies = Play(content, hero, skill, isAlone: true, out _, out _);
            double health = maxHealth.ToDouble();
            // The placeholder is replaced in its longer forms first. If the plain "{0}" came
            // first, "{0}%" would become "20!%" and no longer read as a share.
            string text = GetDescription(hero, skill);
            string place = $"data/heroes/{hero.Folder}/words.tsv: \"{text}\"";
            // An exclamation mark after the calculated number tells Claims that it is an amount.
            string filledText = text.Replace("{0}%", number + "%").Replace("{0} (", number + " (")
                .Replace("{0}", number + "!");
            foreach (Match claim in Claims.Matches(filledText))
            {
                // A percentage of a passive is judged by the passive's own case alone. Its other
                // claims try the scenes first and the case last.
                bool isObserved = skill == Passive && claim.Groups["share"].Success
                    ? PassiveCases.HasCaseWithShare(content, hero, ParseNumber(claim, "share") / 100)
                    : IsObserved(withEnemies, claim, health) || IsObserved(withoutEnemies, claim, health)
                        || skill == Passive && HasCase(content, hero, claim);
                if (!isObserved)
                    yield return $"{place} ({number}), but {claim.Value.TrimEnd('!')} isn't observed; change the text, "
                        + "or the skill in hero.json";
            }
            if (skill == Passive) continue;
            foreach (var (word, state) in controlWords)   // text after a semicolon needs the hero's other skills
                if (word.IsMatch(text.Split(';')[0]) && !withEnemies.ControlTimes.Contains(state))
                    yield return $"{place}, but nobody is {state.ToLowerInvariant()}";
            if (text.Contains("grow with")) continue;
            // This reads the text without the number filled in, so only durations written out in
            // digits, such as "1.5 s", count as stated.
            var statedSeconds = Claims.Matches(text).Where(static claim => claim.Groups["seconds"].Success)
                .Select(static claim => ParseNumber(claim, "seconds")).ToArray();
            // One matching time per state is enough: if a state lasted 0.4 s and 1.5 s, the text
            // "1.5 s" passes. The message names the longest time.
            foreach (var times in withEnemies.ControlTimes)
                if (!times.Any(time => statedSeconds.Any(stated => Measures.IsSameDuration(time, stated))))
                    yield return $"{place} doesn't say that \"{times.Key}\" lasts {times.Max():0.0#} s";
        }
    }

    /// <summary>
    /// Finds the row whose first column is the skill's name followed by 描述, and returns its third
    /// column with the placeholders still in it. First throws if there is no such row.
    /// </summary>
    public static string GetDescription(HeroInfo hero, int skill) =>
        File.ReadLines(Path.Combine(DataFolder.Find(), "heroes", hero.Folder, "words.tsv"))
            .Select(static line => line.Split('\t'))
            .First(row => row[0] == hero.Skills[skill].Name + "描述")[2];

    /// <summary>
    /// Whether the passive's own case shows a number or duration. The scene may not show it if the passive needs many
    /// hits, many levels or low health.
    /// </summary>
    static bool HasCase(Content content, HeroInfo hero, Match claim)
    {
        int kind = PassiveCases.GetKind(content, hero);
        if (claim.Groups["seconds"].Success)
            return PassiveCases.HasCaseWith(content, kind, ParseNumber(claim, "seconds"), isDuration: true);
        // Group 0 is the whole match and always succeeds, so it is skipped. A claim with any other
        // group has no case to compare with here; only bare numbers go on.
        if (claim.Groups.Values.Skip(1).Any(static group => group.Success)) return false;
        // The cases of these two calculate with the numbers in the description, through
        // PassiveNumbers.Text. PassiveCases.FindIneffective thus tests the numbers by their
        // result, and they need not appear as a result themselves.
        return kind is PassiveAbilityData.REACTIVEARMOR or PassiveAbilityData.GROW
            || PassiveCases.HasCaseWith(content, kind, double.Parse(claim.ValueSpan, CultureInfo.InvariantCulture));
    }

    /// <summary>
    /// Each match comes from one alternative of Claims, so at most one of these kinds applies. A
    /// bare number has none and counts as not observed.
    /// </summary>
    static bool IsObserved(Measures measures, Match claim, double health)
    {
        if (claim.Groups["part"].Success) return measures.HasSeconds(claim.Groups["part"].Value == "half" ? 0.5 : 0.25);
        if (claim.Groups["seconds"].Success) return measures.HasSeconds(ParseNumber(claim, "seconds"));
        if (claim.Groups["count"].Success)
            return measures.HasCount(Array.IndexOf(counts, claim.Groups["count"].Value) + 2);
        if (claim.Groups["share"].Success) return measures.HasShare(ParseNumber(claim, "share") / 100);
        if (claim.Groups["least"].Success) return measures.HasMoreThan(ParseNumber(claim, "least"));
        if (!claim.Groups["amount"].Success) return false;
        // With 4000 maximum health, "200 (+5% of his maximum health)" becomes 200 + 0.05 * 4000 =
        // 400.
        double healthBonus = claim.Groups["more"].Success ? ParseNumber(claim, "more") / 100 * health : 0;
        return measures.HasAmount(ParseNumber(claim, "amount") + healthBonus);
    }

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
        config.MatchModeType = MatchModeType.Practice;
        config.TotalField = 3;
        using var match = new RewindableMatch(new(new MatchRules(), content.Assets, config, PlayerCount: 4, Seed: 1));
        var frame = match.Verified;
        foreach (var entity in frame.All()) frame.Destroy(entity);
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        frame.Global.Status = GamePlayStatus.Game;
        // At 40, the enemies are meant to be out of reach; they still exist, because the hit below
        // needs an owner.
        int distance = isAlone ? 40 : 2;
        var user = AddHero(frame, hero, 0, 0, new(0, 0));
        var opponent = AddHero(frame, content.Heroes[2], 1, 1, new(distance, 0));
        AddHero(frame, content.Heroes[0], 2, 0, new(-1, 1));
        AddHero(frame, content.Heroes[3], 3, 1, new(distance + 1, 1));
        // Effects of the passive would mix with those of the skill, so it stays only when it is
        // the subject.
        if (skill != Passive) frame.Remove<PassiveAbility>(user);

        // Read after AddHero has set the levels and before the first tick, so that fighting can't
        // change the number or the maximum.
        ref var stats = ref frame.Get<CharacterData>(user).BaseStats;
        number = hero.Skills[skill].CalculateNumber(stats, SkillLevel);
        health = stats.Health.MaxValue;
        var measures = new Measures();
        var input = new TickInput();
        match.Events.Subscribe<EventChangesHealth>(measures, change => measures.RecordHealthChange(frame, change));
        for (int tick = 0; tick < Ticks; tick++)
        {
            // Skills 0 to 2 have buttons 1 to 3. The passive has no button, so its scene uses the
            // first skill.
            int button = GetPressedButton(tick / (double)MatchPlan.TickRate, skill == Passive ? 1 : skill + 1, isAlone);
            input.Slots[0].Input = Unsafe.BitCast<Input, UInt128>(new Input { skillId = (byte)button });
            // Hurts the hero between its first skill and its attack, so that effects that need a
            // hit or missing health can show. The object starts at the hero's own position, so
            // this works in the scene without enemies too.
            if (tick == MatchPlan.TickRate / 2)
            {
                var hit = new SkillObject
                {
                    Target = user, Owner = opponent, Damage = -100, Position = frame.Get<Transform2D>(user).Position
                };
                hit.Spawn(frame, new(AssetId.Of("equipment/hit_true")));
            }
            match.Run(input);
            // From second 10 other skills are used as well, so the measures are told which ticks
            // belong to the tested skill alone.
            measures.Record(frame, isOwnSkill: tick < AllSkillsSecond * MatchPlan.TickRate);
        }
        return measures;
    }

    /// <summary>The number of the attack button.</summary>
    const int AttackButton = 4;

    /// <summary>The second from which the hero uses all skills.</summary>
    const int AllSkillsSecond = 10;

    /// <summary>
    /// Comparing doubles exactly works because 3 / 60.0 rounds to the same value as 0.05, and the
    /// other times are exact. A time that falls between two ticks would never be pressed. From
    /// second 10, each whole second presses 1 + second % 4: button 3 at 10, 4 at 11, 1 at 12.
    /// </summary>
    static int GetPressedButton(double second, int ownSkill, bool isAlone) => second switch
    {
        0.05 => ownSkill,   // in tick 3
        _ when isAlone => 0,
        1 => AttackButton,
        1.5 => ownSkill,
        >= AllSkillsSecond when second % 1 == 0 => 1 + (int)second % 4,
        _ => 0,
    };

    static EntityRef AddHero(Frame frame, HeroInfo hero, int slot, int team, FpVec2 offset)
    {
        HeroCreation.CreateHero(frame, hero.Prototype, slot, team, ai: false, slot / 2, default, default);
        var entity = HeroMovementSystem.GetHeroEntity(frame, slot);
        frame.Remove<AiConfig>(entity);
        // Only the tested hero may have a passive; those of the others would disturb the measures.
        if (slot > 0) frame.Remove<PassiveAbility>(entity);
        frame.Get<Transform2D>(entity).Position = Middle + offset;
        ref var unit = ref frame.Get<CharacterData>(entity);
        unit.Level = Level;
        unit.InputInfo.Skill1Level = SkillLevel;
        unit.InputInfo.Skill2Level = SkillLevel;
        unit.InputInfo.Skill3Level = SkillLevel;
        // Resistances of zero, no regeneration and no critical hits keep the measured amounts
        // close to the ones that the text states.
        ref var stats = ref unit.BaseStats;
        stats.PhysicalResistance = new() { MaxValue = 1000 };
        stats.MagicResistance = new() { MaxValue = 1000 };
        stats.HealthRegen = default;
        stats.CriticalHitProbability = default;
        // The tested hero keeps its own health, because percentages in the text refer to it. The
        // ally in slot 2 starts at a quarter, which leaves room for healing, and the enemies have
        // enough to take many hits.
        if (slot > 0) stats.Health = new() { MaxValue = 40000, Value = slot == 2 ? 10000 : 40000 };
        return entity;
    }
}

/*
 * Lets six bots play against each other for a long time and checks what must hold in any match.
 * The first test leaves the whole game to WatchedMatch. The others build a MatchPlan, create its
 * first frame and step it themselves, with one input in which all slots are marked as not present,
 * so bots play every hero. The last test compares the memory of each entity with the prototype it
 * was made from, and walks through both with the help of Shape.
 */
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests;

[Trait("Long", "")]
public sealed class WholeMatchTests
{
    /// <summary>This must hold however heroes and bots are tuned. `velmora balance` plays many more matches.</summary>
    [Fact]
    public void Bots_finish_a_match_and_none_of_them_idles()
    {
        var match = WatchedMatch.Play(GameContent.Content, seed: 7, heroes: [0, 3, 6, 9, 12, 15], maxMinutes: 30);
        // Either team may win, but one of them has to do so within 30 minutes.
        Assert.InRange(match.Winner, 0, 1);
        Assert.Equal(6, match.Heroes.Count);
        Assert.All(match.Heroes,
            hero => Assert.True(hero.Level > 0 && hero.EquipmentCount > 0 && hero.Score.TotalDamage > 1000
                && hero.MaxIdleSeconds < 15,
                $"hero {hero.Index} idled for {hero.MaxIdleSeconds} s"));
        // Recalling depends on how the match goes, so it's enough if one hero does it.
        Assert.Contains(match.Heroes, hero => hero.RecallCount > 0);
    }

    [Fact]
    public void Bots_destroy_the_palace_while_all_enemies_are_dead()
    {
        var content = GameContent.Content;
        var plan = MatchPlan.OfBots(content, seed: 1, bots: 6, MatchModeType.CreateRoom, level: 0,
            heroes: [0, 3, 6, 9, 12, 15]);
        // Without minions, the heroes have to bring down the palace by themselves.
        plan.Config.IsSpawnMinion = false;
        using var frame = plan.CreateSetup(content).FirstFrame();
        var input = new TickInput();
        // The input is filled once and reused in every step below. NotPresent tells the match that
        // nobody sits at this slot.
        for (int slot = 0; slot < plan.Players; slot++)
            input.Slots[slot] = new() { Record = plan.Records[slot], Flags = SlotTick.NotPresent };
        // The match must be well under way before the state is rewritten, so that the heroes and
        // buildings exist.
        while (frame.Global.Status != GamePlayStatus.Game || frame.Global.GameTime < 10)
            frame.Step(input, verified: true);

        // The enemies have lost all towers, and all their heroes are dead. Their palace survives the first hits.
        frame.Global.TowersTeam1 = 0;
        foreach (var entity in frame.With<CharacterData, Transform2D>())
        {
            ref var unit = ref frame.Get<CharacterData>(entity);
            // The attackers are lined up at x = 20 according to their Index, for instance at y = 9
            // for Index 2, so they don't stand on the same spot.
            if (unit.Type == UnitType.Hero && unit.TeamID == 0)
                frame.Get<Transform2D>(entity).Position = new(20, 5 + 2 * frame.Get<PlayerData>(entity).Index);
            else if (unit.TeamID == 1)
            {
                unit.BaseStats.Health.Value = unit.Type == UnitType.Base ? 1000 : 0;
                // Longer than the 30 seconds that are played below, so no defender returns in
                // time.
                unit.Cooldown = 60;
                // Without resistances, the palace's 1000 health isn't stretched by its armor.
                unit.BaseStats.PhysicalResistance.Value = unit.BaseStats.MagicResistance.Value = 0;
            }
        }
        // The limit is 30 seconds in ticks. The loop ends sooner once the match is finished.
        for (int tick = 0; tick < 30 * MatchPlan.TickRate && frame.Global.Status != GamePlayStatus.Finished; tick++)
            frame.Step(input, verified: true);
        Assert.Equal(0, WatchedMatch.FindWinner(frame));
    }

    /// <summary>
    /// Settings that may change during a match, as the comments of these fields say: they count down, grow with a level
    /// or are replaced.
    /// </summary>
    static readonly string[] changedByMatches =
    [
        "Abilities.MoveDirection", "Ability.AnimationTime", "Ability.DelayInstantiateProjectile",
        "ApplyOnTimeBehavior.TimedApply", "ApplyOnTouchBehavior.Conditions", "CharacterData.TeamID", "DriftData.Time",
        "FadeOut.StartTime", "FollowBehavior.Distance", "Fruit.Timed", "ItemData.ItemLevel",
        "MovablePassage.MovementRemaining", "MoveDirectionBehavior.Speed", "MoveDirectionBehavior.StartAttenuationTime",
        "PhysicsCollider2D.IsTrigger", "PhysicsCollider2D.Radius", "PhysicsCollider2D.Reports", "Range.MinValue",
        "RefractiveDamageEffect.Value", "SkillShot.AttackRange", "Spawner.TeamID", "Spawner.Time",
        "StatsData.MaxValue", "StatsData.Value", "StatsEffect.Value", "StunnedEffect.StunnedTime", "TakeBack.Time",
        "TidePowerPassive.Cooldown", "TimedDestroyBehavior.Timeout"
    ];

    /// <summary>
    /// Has to agree with the number of bots given to MatchPlan.OfBots, because the plan gets one
    /// hero for each seat.
    /// </summary>
    const int Seats = 6;

    /// <summary>Every sixth hero. Each match has one of them and the five heroes that follow it.</summary>
    public static TheoryData<int> FirstHeroes =>
        [.. Enumerable.Range(0, GameContent.Content.Heroes.Length).Where(static hero => hero % Seats == 0)];

    [Theory]
    [MemberData(nameof(FirstHeroes))]
    public unsafe void Settings_from_data_files_dont_change_during_a_fight(int firstHero)
    {
        var content = GameContent.Content;
        // The numbers wrap around at the end of the list. With 20 heroes, 18 would give 18, 19, 0,
        // 1, 2 and 3.
        int[] heroes = [.. Enumerable.Range(firstHero, Seats).Select(hero => hero % content.Heroes.Length)];
        var plan = MatchPlan.OfBots(content, seed: 3, bots: 6, MatchModeType.CreateRoom, level: 0, heroes);
        using var frame = plan.CreateSetup(content).FirstFrame();
        var input = new TickInput();
        for (int slot = 0; slot < plan.Players; slot++)
            input.Slots[slot] = new() { Record = plan.Records[slot], Flags = SlotTick.NotPresent };
        // A set, because the same field is found again in many checks and entities. Sorting keeps
        // the failure message readable.
        var changedFields = new SortedSet<string>();
        while (frame.Global.Status != GamePlayStatus.Game || frame.Global.GameTime < 5 * 60)
        {
            frame.Step(input, verified: true);
            // Walking through all entities is slow, so it's done every tenth tick. A lasting
            // change is still found, since the comparison is with the prototype and not with the
            // previous check.
            if (frame.Tick % 10 == 0) CheckSettings();
        }
        // Only fields missing from the list make the test fail. A listed field may change but
        // doesn't have to.
        Assert.Empty(changedFields.Except(changedByMatches));

        void CheckSettings()
        {
            foreach (var entity in frame.With<View>())
            {
                // The view tells which prototype an entity was made from. Without one there is
                // nothing to compare with.
                if (content.Assets.Find(frame.Get<View>(entity).Prototype) is not { } prototype) continue;
                foreach (var kind in frame.Kinds)
                {
                    // A component may have been added or removed since the entity was created.
                    // Then one of the two pointers is null and the pair is skipped.
                    byte* current = frame.FindRaw(kind, entity.Index);
                    byte* initial = prototype.FindRaw(kind);
                    if (current != null && initial != null) Compare(kind.Shape, current, initial);
                }
            }
        }

        void Compare(Shape shape, byte* current, byte* initial)
        {
            // A union begins with the number of the member that it contains, or 0.
            int tag = shape.Kind == ShapeKind.Union ? *(int*)initial : 0;
            // Only the member in use has meaning in a union: tag 2 selects Members[1], and tag 0
            // leaves nothing to compare.
            IEnumerable<ShapeMember> members = shape.Members;
            if (shape.Kind == ShapeKind.Union) members = tag == 0 ? [] : [shape.Members[tag - 1]];
            // Members that aren't settings hold the state of the match and are expected to change.
            foreach (var member in members.Where(static member => member.IsSetting))
            {
                byte* newAt = current + member.Offset;
                byte* oldAt = initial + member.Offset;
                int size = member.Shape.Size;
                // Nested values are compared under the name of their own shape, which is why the
                // list above has names such as StatsData.Value. Lists are stored as a number that
                // refers to a heap, so their bytes say nothing about the contents and CompareLists
                // looks them up. Anything else is compared byte by byte.
                if (member.Shape.Kind is ShapeKind.Record or ShapeKind.Union) Compare(member.Shape, newAt, oldAt);
                else if (member.Shape.Kind == ShapeKind.List)
                    CompareLists(member, *(int*)newAt, *(int*)oldAt, shape.Name);
                else if (!new Span<byte>(newAt, size).SequenceEqual(new(oldAt, size)))
                    changedFields.Add($"{shape.Name}.{member.Name}");
            }
        }

        void CompareLists(ShapeMember list, int current, int initial, string owner)
        {
            // The two numbers belong to different heaps, that of the frame and that of the
            // content, and must not be mixed up. 0 stands for a list that was never created and
            // counts as empty.
            int count = current == 0 ? 0 : frame.Heap.Count(current);
            // A different length is reported as a change of the list itself. With equal lengths,
            // records and unions are compared in pairs by index, while for simple elements the
            // length is all that is checked.
            if (count != (initial == 0 ? 0 : content.Assets.Heap.Count(initial)))
                changedFields.Add($"{owner}.{list.Name}");
            else if (list.Shape.Element is { Kind: ShapeKind.Record or ShapeKind.Union } element)
                for (int i = 0; i < count; i++)
                    Compare(element, frame.Heap.At(current, i), content.Assets.Heap.At(initial, i));
        }
    }
}

/*
 * Guards the layout of the simulation's records: the order of their fields on the wire, the
 * behaviour of unions, the merging of prototypes, hash codes, and saving and loading a whole
 * frame. The last of these uses Filler, which walks the Shape of a type and writes random values
 * straight into the frame's memory through pointers. The other tests work on single values or on
 * small sets of prototypes made on the spot. Content is loaded once and shared by the class.
 */
using System.Reflection;
using Velmora.Engine;
using Velmora.Trials;

namespace Velmora.Sim.Tests.Schema;

public unsafe class RecordTests
{
    static readonly Content content = GameContent.Content;

    /// <summary>
    /// Each row lists the names that WireOrder.GetFieldNames must return, joined by spaces. Adding,
    /// renaming or moving a sent field breaks its row, which is the warning that clients with the
    /// old order would read the data differently. StartImmediately has no fields to send, so its
    /// list is the empty string.
    /// </summary>
    [Theory]
    [InlineData(typeof(Input),
        "AbilityDirection Direction IsAttackMinion IsAttackTowerBase LockHeroId cancelSkillId curPressedSkillId "
        + "skillId AbilityDistance")]
    [InlineData(typeof(RuntimePlayerData),
        "HeroIndex TeamID AI ClickToMove IsBanPick Lock UnLockHeroPtr HeroPrototype BanPickTime HeroName Nickname "
        + "UserId")]
    [InlineData(typeof(Spawner),
        "TeamID WaveIndex LaneType IsCompleteSpawn Loop RequireAllKilled WavesPtr LastSpawned Time RandomSpread "
        + "Target")]
    [InlineData(typeof(AiConfig),
        "CurrentMode PreviousMode TurnedAt GankTeamPtr BlackboardInitializer AiHeroConfig FrameNumber GankTime "
        + "GankTimed Probability RandomNumber RandomTimed ReactionTime Heading RNGDirection Input")]
    [InlineData(typeof(Abilities),
        "ScheduleInterval AutoAttackMode MoveDirection IsAttackLockFixed IsAutoAttack AbilitysPtr "
        + "ReleaseAbilityListPtr TargetInViewPtr LockTarget RecallProjectile RecoveryProjectile ShotTarget "
        + "CurReleaseAbilityFrame EndDriftAnimTime EndOfPathFindingTime Direction Passive Recovery")]
    [InlineData(typeof(StatsEffect),
        "DamageType Applied HasRefreshAttackSpeed IsRefractiveDamage Type ValueType RecoveryEffect Flags "
        + "Accumulated AddPerLevel Attenuation EquipmentEffectBonus MagicPierceThroughPercentage "
        + "PhysicalPierceThroughPercentage Time Timed Value TriggerEffect AttributeBonus")]
    [InlineData(typeof(ItemData),
        "AscriptionAbilityLevel ItemLevel TeamID Enabled Initialized IsEquipSkill IsOrdinaryAttack IsPassiveSkill "
        + "IsValidForTower ActivePtr BehaviorDataPtr EjectionApplyEntityPtr ItemsPtr LoopApplyTargetsPtr SfxOnCreate "
        + "Owner Target EntityIndex EquipmentEffectBonus FireDirection InitPosition SkillPosition MMFeedback "
        + "entityCount")]
    [InlineData(typeof(CharacterData),
        "AttackingFrame AttackingHeroFrame ContinuousKillingOrContinuousDeath InjuredFrame Level TagCount TeamID "
        + "MinionType PlayerState InTheGrass IsBackToCity IsCooling IsCriticalHit IsImmuneFatalHurt IsInvincible "
        + "IsReleaseControl IsSecondForm IsTeleport IsUnderAttack ResetFamousKnifeCD ResetTeleport TeamBase "
        + "AttackedHeroInfosPtr DroppablePrototypesPtr MarkInfosPtr SufferDamagesPtr Type AssetRefPrototype "
        + "AttackingHeroTarget AttackingTarget RecoveryEntity StormProjectile TagTarget AiStartMoveTime "
        + "BackToCityTime Coins Cooldown CriticalHitEffect HangUpCheckTime InvincibleTime LevelXP MinSpeed "
        + "RefractiveDamage SpeedBonus StateTime SurrenderTime TimeSinceCooldown TotalCoins XP XPGainedTime "
        + "InviolabilityBuff Invisible BingXin ColdIron InputInfo AdditionalDamage MinionHistoryMovement "
        + "PlayerStateTime ControlTimes LevelUpStats Airborne BaseStats")]
    [InlineData(typeof(RuntimeConfig),
        "Seed Map SimulationConfig TeamSize Playground LobbyTime Lvlup Recall IsSpawnMinion ShopInfo MatchModeType "
        + "MatchLevel GameNetMode IsFillAi ConfirmTime PlayersCount AiPlayerCount IsClone TotalField LanguagesCode "
        + "BotPrototypes BotName")]
    [InlineData(typeof(RuntimePlayer),
        "HeroPrototype Nickname UserId HeroName TeamID ClickToMove AI HeroIndex Lock AvatrUrl IsConfirmStartGame "
        + "IsBanPick BanPickTime UnLockHero MaxHealth HealthRegen PhysicalDamage MagicDamage PhysicalResistance "
        + "MagicResistance Speed AttackSpeedAddition CDReduction PhysicalPierceThrough MagicPierceThrough "
        + "CriticalHitProbability CriticalHitEffect PhysicalBloodSucking MagicBloodSucking")]
    [InlineData(typeof(InputMessageCommand), "IsEnabled Type TeamType Index Content")]
    [InlineData(typeof(PinnedMessage), "Position Type")]
    [InlineData(typeof(StartImmediately), "")]
    public void Record_fields_are_sent_in_the_agreed_order(Type record, string fields) =>
        Assert.Equal(fields, string.Join(' ', WireOrder.GetFieldNames(record)));

    /// <summary>
    /// Reading a member is not free of side effects: naming one that isn't current clears the
    /// storage and switches Field. The order inside the tuples therefore matters. The first reads
    /// Field while Stunned is current; the second has to read Stats.Time before Field, or Field
    /// would still say STUNNED. Going back to Stunned then finds the 3 gone.
    /// </summary>
    [Fact]
    public void Union_is_cleared_when_another_member_is_accessed()
    {
        var effect = new EffectData();
        effect.Stunned.StunnedTime = 3;
        Assert.Equal((EffectData.STUNNED, (Fp)3), (effect.Field, effect.Stunned.StunnedTime));
        Assert.Equal((default, EffectData.STATS), (effect.Stats.Time, effect.Field));
        Assert.Equal(default, effect.Stunned.StunnedTime);
    }

    [Fact]
    public void Prototype_can_change_single_behaviours_without_changing_its_base()
    {
        var assets = new Assets();
        var prototypes = new Prototypes(assets);
        Add("ball", """
            "BehaviorData": [{ "FOLLOW": { "Speed": 12 } }, { "TIMEDDESTROY": { "Timeout": 1 } }],
            "Active": [{ "STATS": {} }, { "STATS": {} }]
            """);
        // An object in place of an array patches the inherited list by behaviour name.
        // TIMEDDESTROY gets its new timeout in place, FOLLOW stays as it was, and TANK, which the
        // base lacks, is put in front.
        Add("slow ball", """ "BehaviorData": { "TIMEDDESTROY": { "Timeout": 3 }, "TANK": {} } """);
        Assert.Equal("FOLLOW 12, TIMEDDESTROY 1", DescribeBehaviours("ball"));
        Assert.Equal("TANK, FOLLOW 12, TIMEDDESTROY 3", DescribeBehaviours("slow ball"));
        // The base has two STATS entries in Active, so a patch by that name is ambiguous and has
        // to be refused. The message must tell how many there are.
        Assert.Contains("2 of STATS",
            Assert.Throws<DataException>(() => Add("odd ball", """ "Active": { "STATS": {} } """)).Message);

        // Every prototype but ball itself gets ball as its base, so ball has to be added first.
        void Add(string name, string item) => prototypes.Add(name,
            $$"""{ {{(name == "ball" ? "" : "\"base\": \"ball\",")}} "ItemData": { {{item}} } }""");

        string DescribeBehaviours(string name)
        {
            var prototype = assets.Find<EntityPrototype>(name)!;
            var descriptions = new List<string>();
            // Field is checked before a member is read, because access to the wrong member of a
            // union can clear it, and the loop variable refers to the prototype's own data. An
            // unexpected behaviour shows up as a question mark and fails the comparison.
            foreach (ref var behavior in prototype.Open(prototype.Find<ItemData>()->BehaviorData))
                descriptions.Add(behavior.Field switch
                {
                    BehaviorData.FOLLOW => $"FOLLOW {behavior.Follow.Speed}",
                    BehaviorData.TIMEDDESTROY => $"TIMEDDESTROY {behavior.TimedDestroy.Timeout}",
                    BehaviorData.TANK => "TANK",
                    _ => "?"
                });
            return string.Join(", ", descriptions);
        }
    }

    [Fact]
    public void Different_records_have_different_hash_codes()
    {
        // The fixed number pins the hash of an empty record, so a change in how hashes are
        // computed is noticed. The next line puts the same value 1 into two different fields,
        // which a hash that ignored the position of a field would not tell apart.
        Assert.Equal(1063, new Grass().GetHashCode());
        Assert.NotEqual(new Fruit { CD = 1 }.GetHashCode(), new Fruit { Timed = 1 }.GetHashCode());
    }

    [Fact]
    public void Frame_with_all_kinds_of_data_is_the_same_after_saving_and_loading()
    {
        // Both frames come from the same setup and so share their layout. The second one is
        // created without the content of a first frame, which means that what it holds later has
        // come from Load.
        var setup = new MatchSetup(new MatchRules(), content.Assets, content.NewConfig(), 6, Seed: 1);
        using Frame frame = setup.FirstFrame(), loadedFrame = setup.NewFrame();
        var filler = new Filler(frame);
        // The globals aren't a component of any entity, so they are filled separately, pinned
        // while the raw pointer is in use.
        fixed (Globals* globals = &frame.Global) filler.Fill(Shape.Of<Globals>(), (byte*)globals);
        Type[] kinds = [typeof(Transform2D), typeof(PhysicsCollider2D), typeof(NavMeshPathfinder),
            typeof(NavMeshSteeringAgent), .. setup.Rules.Components.Select(c => c.Type)];
        // Unions take their members in turn, so there must be enough entities for the ones with
        // many members. The assertion on UnionFillCounts below fails if 40 no longer suffice after
        // a union has grown.
        for (int i = 0; i < 40; i++)
        {
            var entity = frame.Create();
            foreach (var kind in kinds) filler.Add(kind, entity);
        }
        frame.SetPlayerData(1, new());
        // These values are easy to lose in saving: a name outside ASCII, an empty string beside
        // fields left unset, and a negative number in an array. Slot 1 holds a record with nothing
        // set.
        frame.SetPlayerData(5, new()
        {
            Nickname = "喵", UserId = "", HeroIndex = 3, UnLockHero = [1, -1], MagicBloodSucking = 7
        });
        Assert.All(filler.UnionFillCounts, union => Assert.True(union.Value >= union.Key.Members.Length,
            $"{union.Key.Name} hasn't been filled with each of its members"));

        loadedFrame.Load(frame.Save());
        // Difference returns null for equal frames. The text dumps are compared as well, as a
        // second look at the same data by other means.
        Assert.Null(frame.Difference(loadedFrame));
        Assert.Equal(FrameDumper.Dump(frame), FrameDumper.Dump(loadedFrame));
    }

    /// <summary>
    /// Writes random values into records. Lists always get entries, and unions use their members in turn.
    /// </summary>
    sealed class Filler(Frame frame)
    {
        /// <summary>
        /// The component types are known only at run time, while Shape.Of and frame.Add need a type
        /// argument. The private generic method is therefore looked up by reflection and closed
        /// over each type in Add.
        /// </summary>
        static readonly MethodInfo addComponent = typeof(Filler).GetMethod(nameof(AddComponent),
            BindingFlags.NonPublic | BindingFlags.Instance)!;

        /// <summary>
        /// The fixed seed makes a failure repeatable.
        /// </summary>
        readonly Random random = new(3);

        /// <summary>
        /// Counts how often each union shape was filled, nested ones included. Fill uses the count
        /// to choose the next member and the test uses it to check coverage.
        /// </summary>
        public Dictionary<Shape, int> UnionFillCounts { get; } = [];

        public void Add(Type component, EntityRef entity) =>
            addComponent.MakeGenericMethod(component).Invoke(this, [entity]);

        /// <summary>
        /// The component has to be added before it is looked up, since Fill writes into the memory
        /// that the frame reserved for it.
        /// </summary>
        void AddComponent<T>(EntityRef entity) where T : unmanaged
        {
            frame.Add<T>(entity);
            Fill(Shape.Of<T>(), (byte*)frame.Find<T>(entity));
        }

        /// <summary>
        /// Fills the value at target and calls itself for its parts until it reaches plain values.
        /// The target must point to at least shape.Size writable bytes, and the offsets of members
        /// count from the start of their own record or union.
        /// </summary>
        public void Fill(Shape shape, byte* target)
        {
            switch (shape.Kind)
            {
                case ShapeKind.Record:
                    foreach (var member in shape.Members) Fill(member.Shape, target + member.Offset);
                    break;
                case ShapeKind.Array:
                    for (int i = 0; i < shape.Length; i++) Fill(shape.Element!, target + i * shape.Element!.Size);
                    break;
                case ShapeKind.Union:
                    int fillCount = UnionFillCounts[shape] = UnionFillCounts.GetValueOrDefault(shape) + 1;
                    // Tags start at 1 and belong to the member one index lower. With three
                    // members, the fills take tags 2, 3, 1 and then 2 again, so as many fills as
                    // there are members use each of them once.
                    int tag = fillCount % shape.Members.Length + 1;
                    *(int*)target = tag;
                    Fill(shape.Members[tag - 1].Shape, target + shape.Members[tag - 1].Offset);
                    break;
                case ShapeKind.List or ShapeKind.Map:
                    // The field itself holds only an integer that names the list; the entries live
                    // in the frame's heap. Maps are filled in the same way, with entries of their
                    // element shape.
                    int list = *(int*)target = frame.Heap.CreateList(shape.Element!.Size, 2);
                    for (int i = 0; i < 3; i++) Fill(shape.Element, frame.Heap.Append(list));
                    break;
                // Random bytes won't do here: a bool in memory should be 0 or 1, and other values
                // can make two true ones compare as different.
                case ShapeKind.Bool:
                    *(bool*)target = random.Next(2) == 1;
                    break;
                case ShapeKind.Text:
                    *(QString64*)target = new($"cat {random.Next()}");
                    break;
                default:
                    // The remaining kinds are taken to accept any bit pattern, so their whole size
                    // is filled at once.
                    random.NextBytes(new Span<byte>(target, shape.Size));
                    break;
            }
        }
    }
}

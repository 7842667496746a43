/*
 * Detects whether changed game data alters a hero's play, by replaying a fixed match and comparing
 * checksums. The constructor plays the match once and keeps the checksums; IsDifferent plays it
 * again and stops at the first mismatch. Play sets up the units, presses buttons on a schedule and
 * yields the running checksum after each tick, to which Record adds the frame and Listen the
 * events. All plays of an instance write the same checksum field, so they must not overlap. The
 * comparison relies on equal data, seed and input giving equal results.
 */
using System.Reflection;
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Plays all abilities of a hero, with a hurt and stunned ally behind it, and two enemies and a minion in front.
/// Calculates a checksum of units, bodies and events for each tick.
/// </summary>
sealed unsafe class SkillScene
{
    const int Ticks = 1200, TicksBetweenPresses = 60, Level = 4;

    static readonly FpVec2 Middle = new(-11, 5);
    /// <summary>
    /// Pressed in this order, one every 60 ticks. The 1200 ticks hold 20 presses, so the list runs
    /// twice and then its first four entries once more.
    /// </summary>
    static readonly int[] Buttons = [1, 2, 1, 4, 3, 4, 3, 4];
    /// <summary>
    /// Subscribe needs the event type as a type argument, but the types are found only at run time,
    /// so Play calls Listen through reflection.
    /// </summary>
    static readonly MethodInfo listen = typeof(SkillScene).GetMethod(nameof(Listen),
        BindingFlags.NonPublic | BindingFlags.Instance)!;
    static readonly Type[] events = [.. typeof(MatchRules).Assembly.GetTypes()
        .Where(t => t.IsValueType && t.IsAssignableTo(typeof(IFrameEvent)))];

    readonly Content content;
    readonly HeroInfo hero;
    readonly ulong[] originalChecksums;
    ulong checksum;

    public SkillScene(Content content, HeroInfo hero)
    {
        this.content = content;
        this.hero = hero;
        // The spread runs the whole play here, so the scene must be built before the content is
        // edited.
        originalChecksums = [.. Play()];
    }

    /// <summary>Plays the scene again after a change to the data, and returns whether anything is different.</summary>
    public bool IsDifferent()
    {
        int tick = 0;
        foreach (ulong newChecksum in Play())
        {
            // Leaving the loop early also disposes the iterator, and with it the session.
            if (newChecksum != originalChecksums[tick]) return true;
            tick++;
        }
        return false;
    }

    IEnumerable<ulong> Play()
    {
        Input input = default;
        var config = content.NewConfig();
        config.MatchModeType = MatchModeType.Practice;
        config.TotalField = 1;
        using var session = new LocalSession(new(new MatchRules(), content.Assets, config, PlayerCount: 4, Seed: 1), 0)
        {
            // The lambda captures the variable and not its value, so the session polls what the
            // loop last wrote to input.
            PollInput = _ => Unsafe.BitCast<Input, UInt128>(input),
        };
        foreach (var type in events) listen.MakeGenericMethod(type).Invoke(this, [session.Events]);
        SetUp(session.Verified);

        // Drops whatever the listeners added during the setup and gives each play the same start.
        checksum = 1;
        for (int tick = 0; tick < Ticks; tick++)
        {
            bool isPressed = tick % TicksBetweenPresses == 1;       // not in the first tick, when no ability is ready
            // In tick 61, 61 / 60 gives index 1, so button 2 is pressed. Ticks between presses
            // send 0.
            input.skillId = (byte)(isPressed ? Buttons[tick / TicksBetweenPresses % Buttons.Length] : 0);
            session.RunTick();
            session.Update(0);
            Record(session.Verified);
            yield return checksum;
        }
    }

    void SetUp(Frame frame)
    {
        foreach (var entity in frame.All()) frame.Destroy(entity);
        frame.Disable<LobbySystem>();
        frame.Enable<GameplaySystems>();
        frame.Global.Status = GamePlayStatus.Game;
        AddHero(frame, hero, 0, 0, new(0, 0));
        AddHero(frame, content.Heroes[2], 1, 1, new(2, 0));
        AddHero(frame, content.Heroes[0], 2, 0, new(-2, 1));
        AddHero(frame, content.Heroes[3], 3, 1, new(3, 1));
        // Gives skills that end a stun something to act on.
        ref var ally = ref frame.Get<CharacterData>(HeroMovementSystem.GetHeroEntity(frame, 2));
        (ally.PlayerState, ally.StateTime) = (PlayerState.Stunned, 20);
        var minion = frame.Create(new AssetRef<EntityPrototype>(AssetId.Of("map/soldier")));
        frame.Get<Transform2D>(minion).Position = Middle + new FpVec2(1, -1);
        ref var fighter = ref frame.Get<CharacterData>(minion);
        fighter.TeamID = 1;
        fighter.BaseStats.Health = new() { MaxValue = 20000, Value = 10000 };
    }

    static void AddHero(Frame frame, HeroInfo hero, int slot, int team, FpVec2 offset)
    {
        // Even slots are team 0 and odd ones team 1, so slot / 2 counts the heroes within a team.
        HeroCreation.CreateHero(frame, hero.Prototype, slot, team, ai: false, slot / 2, default, default);
        var entity = HeroMovementSystem.GetHeroEntity(frame, slot);
        frame.Remove<AiConfig>(entity);
        frame.Get<Transform2D>(entity).Position = Middle + offset;
        ref var unit = ref frame.Get<CharacterData>(entity);
        unit.InputInfo.Skill1Level = Level;
        unit.InputInfo.Skill2Level = Level;
        unit.InputInfo.Skill3Level = Level;
        // Half of the health is missing, so both healing and damage can show.
        unit.BaseStats.Health = new() { MaxValue = 20000, Value = 10000 };
    }

    void Record(Frame frame)
    {
        // Only these four components count. A change that stays within another one, such as
        // ItemData, is not seen as a difference.
        foreach (var entity in frame.All())
        {
            Add<Transform2D>(frame, entity);
            Add<PhysicsCollider2D>(frame, entity);
            Add<CharacterData>(frame, entity);
            Add<KCC>(frame, entity);
        }
    }

    void Add<T>(Frame frame, EntityRef entity) where T : unmanaged
    {
        var part = frame.Find<T>(entity);
        if (part != null) Shape.Of<T>().AddToChecksum(ref checksum, frame.Heap, (byte*)part);
    }

    /// <summary>
    /// The type's id keeps events of different types apart even if their bytes hash alike.
    /// Multiplying after each event makes the result depend on their order, and an odd factor loses
    /// no bits.
    /// </summary>
    void Listen<T>(EventDelivery events) where T : unmanaged, IFrameEvent =>
        events.Subscribe<T>(this,
            e => checksum = (checksum ^ (uint)Shape.Of<T>().Hash((byte*)&e) + (uint)T.Id) * 0x9E3779B97F4A7C15);
}

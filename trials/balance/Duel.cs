using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>Result of a duel.</summary>
/// <param name="HardestHit">largest damage in one tick, as a share of the victim's health</param>
/// <param name="WorstSecond">largest damage within a second, as a share of the victim's health</param>
readonly record struct DuelResult(int Attacker, int Victim, double Seconds, double HardestHit, double WorstSecond);

/// <summary>
/// Two heroes with their preset equipment on an empty map. One attacks as hard as it can, the other doesn't react.
/// </summary>
sealed unsafe class Duel : IDisposable
{
    const int MaxSeconds = 30, Distance = 2;

    static readonly FpVec2 Middle = new(-11, 5);

    readonly TickInput input = new();

    /// <param name="level">from 1</param>
    /// <param name="pieces">number of pieces of equipment that each hero gets</param>
    public Duel(Content content, int attacker, int victim, int level, int pieces)
    {
        var config = content.NewConfig();
        config.MatchModeType = MatchModeType.Practice;
        config.TotalField = FirstMatches.Count;
        config.TeamSize = 1;
        Frame = new MatchSetup(new MatchRules(), content.Assets, config, PlayerCount: 2, Seed: 1).FirstFrame();
        foreach (var entity in Frame.All()) Frame.Destroy(entity);
        Frame.Disable<LobbySystem>();
        Frame.Enable<GameplaySystems>();
        Frame.Global.Status = GamePlayStatus.Game;
        Hero = AddHero(content.Heroes[attacker], 0, level, pieces);
        Opponent = AddHero(content.Heroes[victim], 1, level, pieces);
        Run();   // applies the equipment
    }

    public Frame Frame { get; }
    public EntityRef Hero { get; }
    public EntityRef Opponent { get; }

    /// <summary>Plays a duel for each pair of heroes. Tanks are left out.</summary>
    public static DuelResult[] PlayAll(Content content, int level, int pieces)
    {
        int[] heroes = [.. Enumerable.Range(0, content.Heroes.Length)
            .Where(i => content.Heroes[i].CanBeRandom && content.Heroes[i].Role != HeroType.Tank)];
        var pairs = heroes.SelectMany(a => heroes.Where(b => b != a), (a, b) => (a, b));
        return [.. pairs.AsParallel().AsOrdered().Select(pair => Fight(content, pair.a, pair.b, level, pieces))];
    }

    static DuelResult Fight(Content content, int attacker, int victim, int level, int pieces)
    {
        using var duel = new Duel(content, attacker, victim, level, pieces);
        Fp maxHealth = duel.Frame.Get<CharacterData>(duel.Opponent).BaseStats.Health.MaxValue;
        var damages = new List<double>();
        while (!duel.Frame.Get<CharacterData>(duel.Opponent).IsDead && damages.Count < MaxSeconds * MatchPlan.TickRate)
        {
            Fp damage = duel.Run(duel.ChooseAbility(content.Heroes[attacker].BotDamage));
            damages.Add((damage / maxHealth).ToDouble());
        }
        double worstSecond = Enumerable.Range(0, damages.Count)
            .Max(i => damages.Skip(i).Take(MatchPlan.TickRate).Sum());
        return new(attacker, victim, damages.Count / (double)MatchPlan.TickRate, damages.Max(), worstSecond);
    }

    EntityRef AddHero(HeroInfo info, int slot, int level, int pieces)
    {
        HeroCreation.CreateHero(Frame, info.Prototype, slot, slot, false, 0, default, default);
        var hero = HeroMovementSystem.GetHeroEntity(Frame, slot);
        ref var unit = ref Frame.Get<CharacterData>(hero);
        while (unit.Level < level - 1) unit.AddXPAndCoin(Frame, hero, unit.GetLevelXP(unit.Level + 1), 0);
        int thirdSkillLevel = level / 4;
        unit.InputInfo.Skill1Level = (level - thirdSkillLevel + 1) / 2;
        unit.InputInfo.Skill2Level = (level - thirdSkillLevel) / 2;
        unit.InputInfo.Skill3Level = thirdSkillLevel;
        unit.Coins = 100_000;
        for (int i = 0; i < pieces; i++)
        {
            int piece = Frame.Open(Frame.Get<Inventory>(hero).Preset)[i];
            InventorySystem.PurchaseOrSell(Frame, PlayerRef.Of(slot), true, false, piece, -1);
        }
        unit.BaseStats.Health.Value = unit.BaseStats.Health.MaxValue;
        Frame.Get<Transform2D>(hero).Position = Middle + new FpVec2(slot * Distance, 0);
        return hero;
    }

    /// <summary>Runs one tick, in which the attacker can use an ability.</summary>
    /// <returns>health that the victim has lost</returns>
    public Fp Run(AbilityType ability = AbilityType.None)
    {
        var buttons = new Input();
        var offset = Frame.Get<Transform2D>(Opponent).Position - Frame.Get<Transform2D>(Hero).Position;
        if (ability != AbilityType.None) AIUtils.Cast(ref buttons, ability, offset);
        input.Slots[0].Input = Unsafe.BitCast<Input, UInt128>(buttons);
        Fp oldHealth = Frame.Get<CharacterData>(Opponent).BaseStats.Health.Value;
        Frame.Step(input, verified: true);
        return FpMath.Max(0, oldHealth - Frame.Get<CharacterData>(Opponent).BaseStats.Health.Value);
    }

    /// <summary>Returns the last skill that is ready and deals damage, or else the basic attack.</summary>
    AbilityType ChooseAbility(HeroDamage heroDamage)
    {
        if (heroDamage.DamageSkill3 > 0 && IsReady(AbilityType.Skill_3)) return AbilityType.Skill_3;
        if (heroDamage.DamageSkill2 > 0 && IsReady(AbilityType.Skill_2)) return AbilityType.Skill_2;
        return heroDamage.DamageSkill1 > 0 && IsReady(AbilityType.Skill_1) ? AbilityType.Skill_1 : AbilityType.Attack;
    }

    bool IsReady(AbilityType type) => AIUtils.SkillLevel(Frame.Get<CharacterData>(Hero), type) > 0
        && AIUtils.IsReady(Frame, Hero, type);

    public void Dispose() => Frame.Dispose();
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Whether an enemy building nearby is easy to take: almost destroyed, or under attack by minions and undefended.
/// </summary>
public sealed unsafe class HasPushTowerOrBase : BotDecision
{
    static readonly Fp TryChance = (Fp)0.75;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (frame.Random.Next(Fp.Zero, 1) > TryChance) return false;
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.Around(frame, entity, AIUtils.Sight))
        {
            var tower = frame.Find<CharacterData>(hit.Entity);
            if (tower == null || tower->IsDead || tower->TeamID == unit->TeamID
                || tower->Type is not (UnitType.Tower or UnitType.Base)) continue;
            if (tower->BaseStats.Health.Value < unit->BaseStats.Health.Value / 3) return true;
            GetTowerRangeMinionCount(frame, hit.Entity, out int attackers, out int defenders);
            return attackers >= 3 && defenders == 0;
        }
        return false;
    }

    public static void GetTowerRangeMinionCount(Frame frame, EntityRef tower, out int attackers, out int defenders)
    {
        (attackers, defenders) = (0, 0);
        if (!frame.Has<Abilities>(tower) || !frame.Has<CharacterData>(tower)) return;
        int team = frame.Get<CharacterData>(tower).TeamID;
        foreach (ref readonly var hit in Ability.Around(frame, tower, AIUtils.TowerRange(frame, tower)))
        {
            var minion = frame.Find<CharacterData>(hit.Entity);
            if (minion == null || minion->IsDead || minion->Type != UnitType.Minion) continue;
            if (minion->TeamID == team) defenders++;
            else attackers++;
        }
    }
}

/// <summary>
/// Whether the team can take a building nearby: it has at least as many living heroes as the enemy, and its minions are
/// there.
/// </summary>
public sealed unsafe class HasFreeHand : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        int friends = 0, opponents = 0;
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            ref var other = ref frame.Get<CharacterData>(hero);
            if (!other.IsDead) (other.TeamID == unit->TeamID ? ref friends : ref opponents)++;
        }
        if (opponents > friends) return false;
        foreach (ref readonly var hit in Ability.Around(frame, entity, AIUtils.Sight))
        {
            var building = frame.Find<CharacterData>(hit.Entity);
            if (building == null || building->IsDead || building->TeamID == unit->TeamID
                || building->Type is not (UnitType.Tower or UnitType.Base)) continue;
            HasPushTowerOrBase.GetTowerRangeMinionCount(frame, hit.Entity, out int attackers, out int defenders);
            return attackers > (opponents < friends ? 0 : defenders);
        }
        return false;
    }
}

/// <summary>
/// Whether the enemy has no towers left, and the heroes near its palace can destroy it before the defenders respawn.
/// </summary>
public sealed unsafe class IsPalaceOpen : BotDecision
{
    /// <summary>
    /// Number of heroes in full health that it takes to destroy an undamaged palace, in addition to one for each
    /// defender.
    /// </summary>
    public Fp Heroes = (Fp)1.5;

    /// <summary>
    /// Seconds that they need for it, and the distance from the palace within which a hero can still join them.
    /// </summary>
    const int Siege = 10, Near = 60;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit) || frame.Global.Towers(Globals.GetOpposingTeam(unit->TeamID)) > 0)
            return false;
        foreach (var building in frame.With<Transform2D, CharacterData, TowerData>())
            if (frame.Get<CharacterData>(building) is { Type: UnitType.Base, IsDead: false } palace
                && palace.TeamID != unit->TeamID)
                return Spare(frame, entity, *unit, frame.Get<Transform2D>(building).Position,
                    HealthOf(palace)) >= Heroes * HealthOf(palace);
        return false;
    }

    /// <summary>Returns by how many heroes, weighted by their health, the attackers outnumber the defenders.</summary>
    static Fp Spare(Frame frame, EntityRef entity, in CharacterData unit, in FpVec2 palace, Fp left)
    {
        Fp arrival = Fp.SafeDiv(FpVec2.Distance(frame.Get<Transform2D>(entity).Position, palace),
            unit.BaseStats.Speed.ModifiedValue);
        Fp spare = 0;
        foreach (var hero in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            ref var other = ref frame.Get<CharacterData>(hero);
            if (other.TeamID != unit.TeamID) spare -= !other.IsDead ? HealthOf(other)
                : other.Cooldown < arrival + Siege * left ? 1 : 0;
            else if (!other.IsDead && !other.IsBackToCity
                && FpVec2.Distance(frame.Get<Transform2D>(hero).Position, palace) < Near) spare += HealthOf(other);
        }
        return spare;
    }

    static Fp HealthOf(in CharacterData unit) =>
        Fp.SafeDiv(unit.BaseStats.Health.Value, unit.BaseStats.Health.MaxValue);
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Whether an enemy building nearby is easy to take: almost destroyed, or under attack by minions and undefended.
/// </summary>
public sealed unsafe class HasPushTowerOrBase : BotDecision
{
    /// <summary>Probability that the bot considers an attack on a building.</summary>
    static readonly Fp TryChance = (Fp)0.75;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        if (frame.Random.Next(Fp.Zero, 1) > TryChance) return false;
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, AIUtils.Sight))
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

    /// <summary>Counts the minions of both teams within a building's range.</summary>
    public static void GetTowerRangeMinionCount(Frame frame, EntityRef tower, out int attackers, out int defenders)
    {
        attackers = 0;
        defenders = 0;
        if (!frame.Has<Abilities>(tower) || !frame.Has<CharacterData>(tower)) return;
        int team = frame.Get<CharacterData>(tower).TeamID;
        foreach (ref readonly var hit in Ability.FindAround(frame, tower, AIUtils.TowerRange(frame, tower)))
        {
            var minion = frame.Find<CharacterData>(hit.Entity);
            if (minion == null || minion->IsDead || minion->Type != UnitType.Minion) continue;
            if (minion->TeamID == team) defenders++;
            else attackers++;
        }
    }
}

/// <summary>
/// Whether the team can take a building nearby: the team has at least as many living heroes as the enemy, and its
/// minions are at the building.
/// </summary>
public sealed unsafe class HasFreeHand : BotDecision
{
    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        int teamMates = 0, opponents = 0;
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            ref var other = ref frame.Get<CharacterData>(hero);
            if (other.IsDead) continue;
            if (other.TeamID == unit->TeamID) teamMates++;
            else opponents++;
        }
        if (opponents > teamMates) return false;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, AIUtils.Sight))
        {
            var building = frame.Find<CharacterData>(hit.Entity);
            if (building == null || building->IsDead || building->TeamID == unit->TeamID
                || building->Type is not (UnitType.Tower or UnitType.Base)) continue;
            HasPushTowerOrBase.GetTowerRangeMinionCount(frame, hit.Entity, out int attackers, out int defenders);
            return attackers > (opponents < teamMates ? 0 : defenders);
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
    /// Number of attackers in full health that can destroy an undamaged palace. For each defender, one more is needed.
    /// </summary>
    public Fp Heroes = (Fp)1.5;

    /// <summary>Seconds that these attackers need to destroy the palace.</summary>
    const int SiegeSeconds = 10;

    /// <summary>Distance from the palace within which a hero counts as an attacker.</summary>
    const int JoinDistance = 60;

    public override bool Decide(Frame frame, EntityRef entity)
    {
        var unit = frame.Find<CharacterData>(entity);
        if (unit == null || AIUtils.IsHelpless(*unit)) return false;
        if (frame.Global.Towers(Globals.GetOpposingTeam(unit->TeamID)) > 0) return false;
        foreach (var building in frame.With<Transform2D, CharacterData, TowerData>())
        {
            ref var palace = ref frame.Get<CharacterData>(building);
            if (palace.Type != UnitType.Base || palace.IsDead || palace.TeamID == unit->TeamID) continue;
            var place = frame.Get<Transform2D>(building).Position;
            Fp palaceHealth = HealthOf(palace);
            return GetSurplus(frame, entity, *unit, place, palaceHealth) >= Heroes * palaceHealth;
        }
        return false;
    }

    /// <summary>Returns by how many heroes, weighted by their health, the attackers outnumber the defenders.</summary>
    static Fp GetSurplus(Frame frame, EntityRef entity, in CharacterData unit, in FpVec2 palace, Fp palaceHealth)
    {
        Fp distance = FpVec2.Distance(frame.Get<Transform2D>(entity).Position, palace);
        Fp arrival = Fp.SafeDiv(distance, unit.BaseStats.Speed.ModifiedValue);
        Fp surplus = 0;
        foreach (var hero in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            ref var other = ref frame.Get<CharacterData>(hero);
            if (other.TeamID == unit.TeamID)
            {
                bool isNear = FpVec2.Distance(frame.Get<Transform2D>(hero).Position, palace) < JoinDistance;
                if (isNear && !other.IsDead && !other.IsBackToCity) surplus += HealthOf(other);
            }
            else if (!other.IsDead) surplus -= HealthOf(other);
            else if (other.Cooldown < arrival + SiegeSeconds * palaceHealth) surplus -= 1;
        }
        return surplus;
    }

    static Fp HealthOf(in CharacterData unit) =>
        Fp.SafeDiv(unit.BaseStats.Health.Value, unit.BaseStats.Health.MaxValue);
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Helpers that the bots' actions and decisions share.</summary>
public static unsafe class AIUtils
{
    /// <summary>Distance within which bots notice enemies and buildings.</summary>
    public static readonly Fp Sight = 14;

    /// <summary>Distance to a team mate at which a bot stops. Closer heroes would cover each other.</summary>
    static readonly Fp Spacing = (Fp)1.25;

    /// <summary>Distance to a team mate at which a bot moves away.</summary>
    static readonly Fp MinSpacing = (Fp)1.1;

    /// <summary>
    /// Share of a step that must be possible between the obstacles. If less is possible, the bot stands still.
    /// </summary>
    static readonly Fp MinStep = (Fp)0.2;

    /// <summary>Ticks after a turn in the opposite direction in which a bot doesn't turn back.</summary>
    const int MinTicksBetweenTurns = 15;

    /// <summary>Number of basic attacks that bots expect from each hero in a fight.</summary>
    const int ExpectedAttacks = 3;

    /// <summary>Distance from the foremost minions within which a hero is at the front.</summary>
    const int FrontDistance = 8;

    /// <summary>Maximum number of corners for which the length of a path is calculated.</summary>
    const int MaxCorners = 30;

    /// <summary>Returns true once per period. For each hero, this happens in a different tick.</summary>
    /// <param name="period">in seconds</param>
    public static bool CheckDirection(Frame frame, EntityRef entity, Fp period)
    {
        int ticks = (int)(period / frame.DeltaTime);
        return entity.Index % ticks == frame.Tick % ticks;
    }

    /// <summary>
    /// Decides whether the bot reacts in this tick. After a reaction, it waits for a random number of ticks. All calls
    /// in the same tick return the same.
    /// </summary>
    public static bool CheckReactionTime(Frame frame, EntityRef entity, int min, int max)
    {
        var bot = frame.Find<AiConfig>(entity);
        if (bot == null) return false;
        Fp tick = frame.Tick;
        if (tick < bot->FrameNumber + bot->ReactionTime && tick != bot->FrameNumber) return false;
        bot->ReactionTime = frame.Random.Next(min, max);
        bot->FrameNumber = tick;
        return true;
    }

    public static FpVec2 SpawnPoint(Frame frame, EntityRef hero)
    {
        int team = frame.Get<CharacterData>(hero).TeamID;
        int index = (int)frame.Get<PlayerData>(hero).Index;
        return frame.LanePaths.GetHeroSpawnPoint(team, index);
    }

    /// <summary>
    /// Returns the direction of the path to a place, around all obstacles. Zero if the hero can't get any closer.
    /// </summary>
    public static FpVec2 GetDirectionTo(Frame frame, EntityRef hero, FpVec2 place)
    {
        var position = frame.Get<Transform2D>(hero).Position;
        var offset = frame.Navigation.NextCorner(position, place) - position;
        // A near corner doesn't mean that the hero has arrived. If the hero stands slightly off the paths, the first
        // corner is the nearest place on them.
        bool hasArrived = offset.Length <= NavMesh.ArrivalDistance
            && FpVec2.Distance(frame.Navigation.Nearest(place), position) <= NavMesh.ArrivalDistance;
        return hasArrived ? FpVec2.Zero : offset.Normalized;
    }

    /// <summary>
    /// Makes the bot walk in a direction, unless a hedge, tower or closed gate is in the way. The bot waits a moment
    /// before it turns back, because it would otherwise tremble between two obstacles.
    /// </summary>
    /// <param name="direction">direction of length 1. If the length is close to 0, the bot stands still</param>
    public static void Walk(Frame frame, EntityRef hero, ref AiConfig bot, FpVec2 direction)
    {
        if (direction.SqrLength > 1) direction = direction.Normalized;
        var step = GetPossibleStep(frame, hero, direction);
        // If the bot walks straight at a hedge, a small change of direction can turn its step along the hedge around.
        bool turns = FpVec2.Dot(step, bot.Heading) < 0;
        bot.Input.Direction = 0;
        if (turns && frame.Tick - bot.TurnedAt < MinTicksBetweenTurns || step.Length < MinStep) return;
        if (turns) bot.TurnedAt = frame.Tick;
        bot.Heading = step;
        bot.Input.Direction = Input.ConvertDirectionSet(direction.Normalized);
    }

    /// <summary>Returns the part of a step that the obstacles around the hero allow.</summary>
    static FpVec2 GetPossibleStep(Frame frame, EntityRef hero, FpVec2 direction) =>
        frame.Assets.Find(frame.Get<KCC>(hero).Settings) is { } settings ? settings.SlideAlong(frame, hero, direction)
            : direction;

    /// <summary>
    /// Whether the hero is close enough to its target. A standing hero tolerates one unit more, so that it follows a
    /// moving target without stopping at every step.
    /// </summary>
    public static bool HasArrived(Frame frame, EntityRef hero, Fp distance, Fp maxDistance) =>
        distance <= (frame.Get<KCC>(hero).Velocity == FpVec2.Zero ? maxDistance + 1 : maxDistance);

    /// <summary>
    /// Returns the walking distance between two places, which can be long even if only a hedge separates them.
    /// </summary>
    public static Fp GetWalkingDistance(Frame frame, FpVec2 start, FpVec2 end)
    {
        Fp length = 0;
        for (int corners = 0; corners < MaxCorners && start != end; corners++)
        {
            var corner = frame.Navigation.NextCorner(start, end);
            length += FpVec2.Distance(start, corner);
            start = corner;
        }
        return length;
    }

    /// <summary>Returns the direction away from team mates who stand too close. Zero: there are none.</summary>
    /// <param name="extraDistance">additional distance to keep</param>
    public static FpVec2 GetSeparation(Frame frame, EntityRef hero, Fp extraDistance = default)
    {
        FpVec2 separation = default;
        foreach (var other in frame.With<PlayerData, CharacterData, Transform2D>())
            if (IsBeside(frame, hero, other, Spacing + extraDistance, out var push)) separation += push;
        return separation;
    }

    /// <summary>
    /// Changes a direction to avoid team mates. The bot walks around walking heroes, stops before standing ones, and
    /// moves away from those that are too close. Each case has a different distance, because the bot would otherwise
    /// tremble.
    /// </summary>
    /// <param name="direction">direction of length 1, or zero</param>
    public static FpVec2 SteerAroundTeamMates(Frame frame, EntityRef hero, FpVec2 direction)
    {
        foreach (var other in frame.With<PlayerData, CharacterData, Transform2D>())
            if (IsBeside(frame, hero, other, MinSpacing, out var push)) direction += push;
        Fp range = frame.Get<KCC>(hero).Velocity == FpVec2.Zero ? Spacing + Fp.Half : Spacing;
        foreach (var other in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            if (!IsBeside(frame, hero, other, range, out var push) || FpVec2.Dot(direction, push) >= 0) continue;
            direction -= push * FpVec2.Dot(direction, push);
            // Both heroes pass on the right.
            if (direction.Length < Fp.Half && frame.Get<KCC>(other).Velocity != FpVec2.Zero)
                direction += new FpVec2(-push.Y, push.X);
        }
        // If a tower deflects the step towards a team mate, the bot stands still.
        FpVec2? step = null;
        foreach (var other in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            if (!IsBeside(frame, hero, other, range, out var push)) continue;
            step ??= GetPossibleStep(frame, hero, direction);
            if (FpVec2.Dot(step.Value, push) < -MinStep) return FpVec2.Zero;
        }
        return direction;
    }

    /// <summary>Whether another hero is a living team mate within range.</summary>
    /// <param name="push">direction from the other hero to this one, of length 1</param>
    static bool IsBeside(Frame frame, EntityRef hero, EntityRef other, Fp range, out FpVec2 push)
    {
        ref var teamMate = ref frame.Get<CharacterData>(other);
        push = frame.Get<Transform2D>(hero).Position - frame.Get<Transform2D>(other).Position;
        Fp distance = push.Length;
        if (distance > 0) push = push.Normalized;
        else push = new(0, hero.Index > other.Index ? 1 : -1);
        return other != hero && teamMate.TeamID == frame.Get<CharacterData>(hero).TeamID && !teamMate.IsDead
            && distance < range;
    }

    /// <summary>Returns the position of the team's foremost tower, or of its palace if no tower is left.</summary>
    public static FpVec2 TowerPoint(Frame frame, int team) =>
        frame.LanePaths.GetTowerPoint(team, frame.Global.Towers(team));

    /// <summary>Returns the position of the team's second foremost minion, or of its foremost tower.</summary>
    public static FpVec2 GetFarmCenter(Frame frame, EntityRef hero)
    {
        if (!frame.Has<CharacterData>(hero) || !frame.Has<PlayerData>(hero)) return new(-15, 0);
        int team = frame.Get<CharacterData>(hero).TeamID;
        var home = SpawnPoint(frame, hero);
        var second = TowerPoint(frame, team);
        var first = second;
        Fp secondDistance = FpVec2.SqrDistance(home, second);
        Fp firstDistance = secondDistance;
        foreach (var entity in frame.With<Transform2D, CharacterData, MinionAI>())
        {
            if (frame.Get<CharacterData>(entity).TeamID != team) continue;
            var place = frame.Get<Transform2D>(entity).Position;
            Fp distance = FpVec2.SqrDistance(home, place);
            if (firstDistance < distance)
            {
                (second, secondDistance) = (first, firstDistance);
                (first, firstDistance) = (place, distance);
            }
            if (secondDistance < distance && firstDistance > distance) (second, secondDistance) = (place, distance);
        }
        return second;
    }

    /// <summary>Whether a hero is near its team's foremost minions.</summary>
    public static bool IsAtFront(Frame frame, EntityRef hero) =>
        FpVec2.Distance(frame.Get<Transform2D>(hero).Position, GetFarmCenter(frame, hero)) <= FrontDistance;

    /// <summary>Whether the hero can see an enemy hero.</summary>
    public static bool IsThereEnemyHero(Frame frame, EntityRef hero) => IsThereEnemyHero(frame, hero, Sight);

    public static bool IsThereEnemyHero(Frame frame, EntityRef hero, Fp range)
    {
        foreach (ref readonly var hit in Ability.FindAround(frame, hero, range))
            if (IsVisibleOpponent(frame, hero, hit.Entity, out var opponent) && opponent->Type == UnitType.Hero)
                return true;
        return false;
    }

    /// <summary>Whether a unit is a living enemy that a player would see.</summary>
    public static bool IsVisibleOpponent(Frame frame, EntityRef hero, EntityRef other, out CharacterData* unit)
    {
        unit = frame.Find<CharacterData>(other);
        return unit != null && !unit->IsDead && !unit->Invisible.IsInvisible
            && unit->TeamID != frame.Get<CharacterData>(hero).TeamID;
    }

    /// <summary>Whether the hero is dead, in the air or stunned, and can't do anything.</summary>
    public static bool IsHelpless(in CharacterData unit) =>
        unit.IsDead || unit.PlayerState is PlayerState.Airborne or PlayerState.Stunned;

    /// <summary>Returns the range that bots assume for an ability.</summary>
    public static Fp RangeOf(Ability* ability) => ability == null ? 0 : RangeOf(*ability);

    public static Fp RangeOf(in Ability ability) =>
        ability.Data.Field == AbilityData.SKILLSHOT && ability.Data.SkillShot.IsAttackFollow
            ? ability.Data.SkillShot.ViewRange : ability.Reach;

    /// <summary>Returns the attack range of a building.</summary>
    public static Fp TowerRange(Frame frame, EntityRef tower)
    {
        var attack = frame.Get<Abilities>(tower).GetAbility(frame, AbilityType.Attack);
        return attack != null && attack->Data.Field == AbilityData.AUTOABILITY ? attack->Data.AutoAbility.Range : 0;
    }

    public static bool IsReady(Frame frame, EntityRef hero, AbilityType type)
    {
        var ability = frame.Get<Abilities>(hero).GetAbility(frame, type);
        return ability != null && IsReady(*ability);
    }

    /// <summary>
    /// Whether the ability can be used. Even after the cooldown, a silence can prevent this, or an object of the last
    /// cast.
    /// </summary>
    public static bool IsReady(in Ability ability) =>
        ability.TimeControl.Enabled && (ability.Type.IsAttack || ability.State == AbilityState.Ready);

    /// <summary>
    /// Returns a skill that is ready and moves the hero in any direction, even without a target. None: there is none.
    /// </summary>
    public static AbilityType FindEscapeSkill(Frame frame, EntityRef hero)
    {
        if (!frame.Has<CharacterData>(hero) || !frame.Has<Abilities>(hero)) return AbilityType.None;
        ref var unit = ref frame.Get<CharacterData>(hero);
        if (IsHelpless(unit)) return AbilityType.None;
        for (var skill = AbilityType.Skill_1; skill <= AbilityType.Skill_3; skill++)
        {
            var ability = frame.Get<Abilities>(hero).GetAbility(frame, skill);
            if (ability == null || !IsReady(*ability) || SkillLevel(unit, skill) < 1) continue;
            if (ability->Drift.Distance > 0 || ability->Drift.IsSnap || ability->IsJump) return skill;
        }
        return AbilityType.None;
    }

    public static int SkillLevel(in CharacterData unit, AbilityType type) => type switch
    {
        AbilityType.Skill_1 or AbilityType.Skill_1_Strengthen => unit.InputInfo.Skill1Level,
        AbilityType.Skill_2 or AbilityType.Skill_2_Strengthen => unit.InputInfo.Skill2Level,
        AbilityType.Skill_3 => unit.InputInfo.Skill3Level,
        _ => 1,
    };

    /// <summary>
    /// Estimates a hero's damage in a short fight: three basic attacks and every skill that is ready.
    /// </summary>
    public static Fp FightDamage(Frame frame, EntityRef hero, AiHeroConfig table, bool onlyLearned)
    {
        string? name = frame.Assets.Find(frame.Get<PlayerData>(hero).Info)?.HeroName;
        ref var unit = ref frame.Get<CharacterData>(hero);
        Fp damage = table.GetDamage(name, AbilityType.Attack) * ExpectedAttacks;
        for (var skill = AbilityType.Skill_1; skill <= AbilityType.Skill_3; skill++)
            if (IsReady(frame, hero, skill) && (!onlyLearned || SkillLevel(unit, skill) >= 1))
                damage += table.GetDamage(name, skill);
        return damage;
    }

    /// <summary>
    /// Returns the next piece of equipment to buy. If the hero hasn't enough gold, returns a part of it, or -1.
    /// </summary>
    public static int GetCommodityIndex(Frame frame, EntityRef hero)
    {
        var inventory = frame.Find<Inventory>(hero);
        var unit = frame.Find<CharacterData>(hero);
        if (inventory == null || unit == null) return -1;
        var items = frame.Open(inventory->Items);
        foreach (int index in frame.Open(inventory->Preset))
        {
            if (InventorySystem.IndexOf(items, index) >= 0) continue;
            if (InventorySystem.GetCommodityInfo(frame, index) is not { } commodity) continue;
            if (unit->Coins >= InventorySystem.GetSynthesisPrice(frame, hero, commodity, false)) return index;
            foreach (int part in commodity.SynthesisIndexs)
            {
                if (part == 0 || InventorySystem.IndexOf(items, part) >= 0) continue;
                if (InventorySystem.GetCommodityInfo(frame, part) is not { } info) continue;
                if (unit->Coins < InventorySystem.GetSynthesisPrice(frame, hero, info, false)) continue;
                if (frame.Random.Next(Fp.Zero, 1) < Fp.Half) return part;
            }
            return -1;
        }
        return -1;
    }

    /// <summary>
    /// Writes the use of an ability into a bot's input, which stores the distance in whole units below 256.
    /// </summary>
    public static void Cast(ref Input input, AbilityType type, FpVec2 aim)
    {
        input.skillId = type switch
        {
            AbilityType.Skill_1 => 1, AbilityType.Skill_2 => 2, AbilityType.Skill_3 => 3, AbilityType.Attack => 4,
            _ => 0,
        };
        input.AbilityDirection = Input.ConvertDirectionSet(aim.Normalized);
        input.AbilityDistance = (int)aim.Length & 255;
    }
}

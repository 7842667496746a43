using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Waits for the next wave near the front. The bot attacks a neutral creature, walks around, hides in a bush, or eats a
/// fruit if it is hurt.
/// </summary>
public sealed unsafe class Linger : BotAction
{
    const int SecondsPerPlace = 4, ArrivalDistance = 1, WallLayers = 1;

    /// <summary>Distance of a waiting place behind the front, and to the side of it.</summary>
    const int BackOffset = 2, SideOffset = 3;

    /// <summary>Maximum distance between the front and a place to which the bot goes.</summary>
    static readonly Fp Detour = 9;

    /// <summary>Share of its health above which the bot attacks neutral creatures.</summary>
    static readonly Fp MinFightHealth = (Fp)0.6;

    public override void Update(Frame frame, EntityRef entity)
    {
        if (!frame.Has<CharacterData>(entity) || !frame.Has<PlayerData>(entity) || !frame.Has<AiConfig>(entity)) return;
        var place = frame.Navigation.Nearest(ChoosePlace(frame, entity));
        ref var bot = ref frame.Get<AiConfig>(entity);
        bot.Input.Clear();
        Fp distance = FpVec2.Distance(place, frame.Get<Transform2D>(entity).Position);
        bool isThere = AIUtils.HasArrived(frame, entity, distance, ArrivalDistance);
        var direction = isThere ? FpVec2.Zero : AIUtils.GetDirectionTo(frame, entity, place);
        AIUtils.Walk(frame, entity, ref bot, AIUtils.SteerAroundTeamMates(frame, entity, direction));
    }

    /// <summary>
    /// Returns a different place every few seconds. The place depends on the current tick, so the bot needn't store it.
    /// </summary>
    static FpVec2 ChoosePlace(Frame frame, EntityRef entity)
    {
        var front = AIUtils.GetFarmCenter(frame, entity);
        ref var health = ref frame.Get<CharacterData>(entity).BaseStats.Health;
        bool isHurt = health.Value < health.MaxValue;
        if (health.Value > health.MaxValue * MinFightHealth)
            foreach (var creature in frame.With<Transform2D, CharacterData>())
                if (IsCreature(frame.Get<CharacterData>(creature)) && IsOnTheWay(frame, front, creature))
                    return frame.Get<Transform2D>(creature).Position;
        int turn = frame.Tick / (SecondsPerPlace * (int)(1 / frame.DeltaTime)) + entity.Index;
        var places = frame.Scratch.EntityRefs;
        places.Clear();
        // Choose a fruit only every other time, because another hero may eat it first.
        foreach (var fruit in frame.With<Transform2D, Fruit>())
            if (isHurt && turn % 2 == 0 && frame.Get<Fruit>(fruit).Timed <= 0 && IsOnTheWay(frame, front, fruit))
                return frame.Get<Transform2D>(fruit).Position;
        foreach (var bush in frame.With<Transform2D, Grass>())
            if (IsOnTheWay(frame, front, bush)) places.Add(bush);

        int placeIndex = turn % (places.Count + 2);
        if (placeIndex < places.Count) return frame.Get<Transform2D>(places[placeIndex]).Position;
        // Wait behind the front, because there can be a tower at the front that would block the way.
        int side = AIUtils.SpawnPoint(frame, entity).X < front.X ? -1 : 1;
        return front + new FpVec2(side * BackOffset, placeIndex == places.Count ? SideOffset : -SideOffset);
    }

    static bool IsCreature(in CharacterData unit) => unit.Type == UnitType.NPC && !unit.IsDead;

    /// <summary>Whether a place is close to the front, with no wall between them.</summary>
    static bool IsOnTheWay(Frame frame, in FpVec2 front, EntityRef spot)
    {
        var place = frame.Get<Transform2D>(spot).Position;
        return FpVec2.Distance(front, place) < Detour
            && frame.Physics.Linecast(front, place, WallLayers, QueryKinds.Static).Length == 0;
    }
}

/*
 * Turns a ready escape skill into a dash in the direction that Mode selects. Update returns before
 * it clears the input if there is no such skill, so the bot then keeps the input it had.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Dashes towards the enemy palace or home, if a dash is ready.</summary>
public sealed unsafe class Drift : BotAction
{
    /// <summary>Where the dash leads: "Farm" to the enemy palace, "Retreat" home.</summary>
    public FindPlaceMode Mode = FindPlaceMode.Farm;

    public override void Update(Frame frame, EntityRef entity)
    {
        var skill = AIUtils.FindEscapeSkill(frame, entity);
        if (skill == AbilityType.None || !frame.Has<PlayerData>(entity) || !frame.Has<AiConfig>(entity)) return;
        var ability = frame.Get<Abilities>(entity).GetAbility(frame, skill);
        ref var bot = ref frame.Get<AiConfig>(entity);
        bot.Input.Clear();
        // Direction returns a vector of length 1, so the product spans the full reach: (0.6, 0.8)
        // with a reach of 5 gives (3, 4). Modes other than Farm and Retreat give a zero offset.
        AIUtils.Cast(ref bot.Input, skill, Direction(frame, entity) * ability->Reach);
    }

    FpVec2 Direction(Frame frame, EntityRef entity)
    {
        var place = frame.Get<Transform2D>(entity).Position;
        int opposingTeam = Globals.GetOpposingTeam(frame.Get<CharacterData>(entity).TeamID);
        return Mode switch
        {
            FindPlaceMode.Farm => (frame.LanePaths.GetTowerPoint(opposingTeam, 0) - place).Normalized,
            FindPlaceMode.Retreat => (AIUtils.SpawnPoint(frame, entity) - place).Normalized,
            _ => FpVec2.Zero,
        };
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>An entity that is on the map from the start.</summary>
public readonly record struct MapEntity(AssetRefEntityPrototype Prototype, FpVec2 Position, Fp Rotation, int Team);

public sealed unsafe partial class LanePaths
{
    [State] public MapEntity[] Entities = [];

    /// <summary>
    /// Returns the navigation region that only this lane uses. It is closed in modes without the lane.
    /// </summary>
    internal static int RegionOf(LaneType lane) => ~(int)lane;

    /// <summary>Creates everything that is on the map. It belongs to the team on whose half it stands.</summary>
    public void Populate(Frame frame)
    {
        foreach (var lane in Enum.GetValues<LaneType>())
            if (!frame.Config.Mode.Lanes.Contains(lane)) frame.Navigation.SetRegion(RegionOf(lane), false);
        foreach (ref readonly var place in Entities.AsSpan())
        {
            var entity = frame.Create(place.Prototype);
            if (frame.Find<Transform2D>(entity) is var body && body != null)
            {
                body->Position = place.Position;
                body->Rotation = place.Rotation;
            }
            if (frame.Find<CharacterData>(entity) is var unit && unit != null && unit->TeamID >= 0)
                unit->TeamID = place.Team;
            if (frame.Find<Fruit>(entity) is var fruit && fruit != null) fruit->TeamID = place.Team;
            if (frame.Find<ItemData>(entity) is var item && item != null) item->TeamID = place.Team;
            if (frame.Find<Spawner>(entity) is var nest && nest != null && !nest->SpawnsCreatures)
                (nest->TeamID, nest->Target) = (place.Team, Sides[place.Team].Targets(nest->LaneType)[0]);
        }
    }
}

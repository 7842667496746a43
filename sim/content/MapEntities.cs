using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>An entity that is on the map from the start.</summary>
public readonly record struct MapEntity(AssetRefEntityPrototype Prototype, FpVec2 Position, Fp Rotation, int Team);

public sealed unsafe partial class LanePaths
{
    [State] public MapEntity[] Entities = [];

    /// <summary>
    /// Returns the navigation region that only one lane uses. The region is closed in modes without this lane. Its
    /// number is negative, because gates have the positive ones.
    /// </summary>
    internal static int RegionOf(LaneType lane) => ~(int)lane;

    /// <summary>
    /// Creates everything that is on the map. Each entity belongs to the team on whose half it stands.
    /// </summary>
    public void Populate(Frame frame)
    {
        foreach (var lane in Enum.GetValues<LaneType>())
            if (!frame.Config.Mode.Lanes.Contains(lane)) frame.Navigation.SetRegion(RegionOf(lane), false);
        foreach (ref readonly var mapEntity in Entities.AsSpan())
        {
            var entity = frame.Create(mapEntity.Prototype);
            var body = frame.Find<Transform2D>(entity);
            if (body != null)
            {
                body->Position = mapEntity.Position;
                body->Rotation = mapEntity.Rotation;
            }
            var unit = frame.Find<CharacterData>(entity);
            if (unit != null && unit->TeamID >= 0) unit->TeamID = mapEntity.Team;
            var fruit = frame.Find<Fruit>(entity);
            if (fruit != null) fruit->TeamID = mapEntity.Team;
            var item = frame.Find<ItemData>(entity);
            if (item != null) item->TeamID = mapEntity.Team;
            var spawner = frame.Find<Spawner>(entity);
            if (spawner == null || spawner->SpawnsCreatures) continue;
            spawner->TeamID = mapEntity.Team;
            spawner->Target = Sides[mapEntity.Team].GetCellTargets(spawner->LaneType)[0];
        }
    }
}

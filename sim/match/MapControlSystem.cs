using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Keeps the time of play, opens the hidden ways, and lets super minions out.</summary>
public sealed class MapControlSystem : GameSystem, ISignalUnleashSuperMinions
{
    public override void Update(Frame frame)
    {
        ref var global = ref frame.Global;
        global.GameTime += frame.DeltaTime;
        foreach (var entity in frame.With<MovablePassage>())
        {
            ref var passage = ref frame.Get<MovablePassage>(entity);
            bool isOpen = passage.Type == MovableType.GankPassage && frame.LanePaths.OpenGankTime < global.GameTime
                || passage.Type == MovableType.Secret && frame.LanePaths.OpenSecretTime < global.GameTime;
            if (!isOpen || passage.MovementRemaining < 0) continue;
            frame.Navigation.SetRegion((int)passage.Type, true);
            passage.MovementRemaining -= frame.DeltaTime;
            ref var body = ref frame.Get<Transform2D>(entity);
            body.Position += body.Up * frame.DeltaTime;
        }
    }

    public void UnleashSuperMinions(Frame frame, int teamID)
    {
        var waves = frame.LanePaths.Sides[teamID].SuperMinions;
        foreach (var entity in frame.With<Spawner>())
        {
            ref var spawner = ref frame.Get<Spawner>(entity);
            if (spawner.TeamID == teamID) spawner.ReplacePrototype(frame, waves);
        }
    }
}

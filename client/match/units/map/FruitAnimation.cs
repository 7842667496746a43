using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A fruit grows, waits to be eaten, and shrinks to its seed.</summary>
public sealed class FruitAnimation : Component
{
    EntityView View => (EntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<FruitAnimation, EventChangeFruitState>(e => e.Owner, (me, e) => me.Change(e.State));

    protected override void OnStart() => Play(View.Has<Fruit>() && View.Get<Fruit>().Timed > 0 ? "seed_idle" : "full_idle", true);

    void Change(FruitState state)
    {
        if (state is FruitState.Grow or FruitState.Shrink) Play(state == FruitState.Grow ? "grow" : "shrink", false);
    }

    void Play(string name, bool loops)
    {
        if (View.Player!.Sequence != name) View.Player.Play(name, loops: loops);
    }

    protected override void OnUpdate(float time)
    {
        var clip = View.Player!;
        clip.Update(time);
        if (!clip.IsEnded) return;
        if (clip.Sequence == "grow") Play("full_idle", true);
        if (clip.Sequence == "shrink") Play("seed_idle", true);
    }
}

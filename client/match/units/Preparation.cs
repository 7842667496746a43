/*
 * Waits until a drawing is known for each player slot, then lists and reads the needed drawings in
 * a background task, and finally requests them at their scales from OnUpdate. The field read is
 * null before the task starts, and isDone ends the work after its result has been used.
 */
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// Gets everything ready that the heroes of this match will show, while they wait for its beginning: reading a drawing for
/// the first time would make the fight stumble.
/// </summary>
public sealed class Preparation : Component
{
    /// <summary>
    /// ScaleOf multiplies by it for areas and OnUpdate divides by it, so there it cancels out: a
    /// radius of 2 ends as 2 * RestUnit / AreaRadius.
    /// </summary>
    const float PixelsOfUnit = 62;

    /// <summary>What any fight shows: states, kills, mice and what they throw.</summary>
    static readonly string[] common =
    [
        "fx/hit_physical", "fx/hit_magic", "fx/hit_heavy", "fx/death_puff", "fx/gold_burst", "fx/slow", "fx/speed", "fx/stun", "fx/root", "fx/knock_up", "fx/silence", "fx/heal", "fx/level_up", "fx/respawn",
        "fx/tower_shot", "fx/tower_shot!", "fx/match_shot", "fx/match_shot!", "puppets/minion_soldier", "puppets/minion_soldier!", "puppets/minion_mage", "puppets/minion_mage!", "puppets/minion_tank", "puppets/minion_tank!",
    ];

    Task<List<(string Look, float Scale)>>? read;
    bool isDone;

    World World => (World)Node;

    protected override void OnUpdate(float time)
    {
        if (isDone || MatchSimulation.Verified is not { } frame) return;
        if (read == null)
        {
            var heroes = Heroes(frame);
            // Heroes skips slots without data or drawing, so a shorter list means trying again at
            // the next update.
            if (heroes.Count < frame.PlayerCount) return;
            var (assets, looks) = (frame.Assets, App.Looks);
            read = Task.Run(() => Read(heroes, assets, looks));
        }
        else if (read.IsCompleted)
        {
            isDone = true;
            foreach (var (look, scale) in read.Result) App.Soon.Look(App.Looks.Get(look), scale * World.RestUnit / PixelsOfUnit);
        }
    }

    static List<string> Heroes(Frame frame)
    {
        var heroes = new List<string>();
        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { } player && HeroLooks.Of(player.HeroPrototype.Id) is { } look) heroes.Add(look);
        return heroes;
    }

    static List<(string, float)> Read(List<string> heroes, Assets assets, PuppetFiles looks)
    {
        var found = new List<(string, float)>();
        foreach (string hero in heroes) found.Add(("puppets/" + hero, .3f));
        foreach (string look in common) found.Add((look, look.StartsWith("puppets/", StringComparison.Ordinal) ? .26f : .3f));
        // The part before the first underscore names the folder: "a_b" matches "heroes/a/". "fx/"
        // alone has three characters, so a longer text means that the note isn't empty.
        foreach (var prototype in assets.All<EntityPrototype>())
            if (heroes.Exists(h => prototype.Name.StartsWith($"heroes/{h.Split('_')[0]}/", StringComparison.Ordinal)) && "fx/" + prototype.Note("Look") is { Length: > 3 } look && looks.Exists(look))
                found.Add((look, ScaleOf(looks.Get(look), prototype)));
        // The results are dropped; the calls fetch the drawings on this thread, before OnUpdate
        // asks for them.
        foreach (var (look, _) in found) looks.Get(look);
        return found;
    }

    static unsafe float ScaleOf(Puppet look, EntityPrototype prototype)
    {
        var body = prototype.Find<PhysicsCollider2D>();
        // An area without a collider has no radius to go by and falls through to .5.
        return PooledEntityView.KindOf(look) switch
        {
            EffectKind.Area when body != null => body->Radius.ToFloat() * PixelsOfUnit / PooledEntityView.AreaRadius, EffectKind.OnUnit or EffectKind.Mark => .3f, _ => .5f,
        };
    }
}

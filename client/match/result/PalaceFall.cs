using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// Animates the fall of a palace at the end of a match. After the last hit, the screen flashes and more hits follow,
/// faster and faster, until the palace collapses in a cloud of dust. Units in front of the palace or behind it
/// disappear.
/// </summary>
/// <param name="palace">the fallen palace</param>
public sealed class PalaceFall(CharacterEntityView palace) : Component
{
    /// <summary>Rendered frames for which the screen flashes, and the opacity of the flash.</summary>
    const int FlashFrames = 2;
    const float White = .8f;

    /// <summary>
    /// Seconds from the last hit until the ball of yarn on the palace bursts. Until then, more hits are shown, with
    /// pauses that get shorter from the first to the last.
    /// </summary>
    const float Standing = 3, FirstPause = .5f, LastPause = .1f;

    /// <summary>The frame of the palace's last clip in which the roof hits the ground.</summary>
    const float Crash = 11;

    /// <summary>How far everything shakes, in canvas units, and for how many seconds.</summary>
    const float Shake = 6, ShakeTime = .3f;

    /// <summary>
    /// The area in which hits appear, the height of the ball of yarn, and the radius of the dust, in ground units from
    /// the palace's foot.
    /// </summary>
    static readonly Vector2 walls = new(2.6f, 5.2f);
    const float Top = 4.6f, Dust = 5.5f;
    static readonly string[] blows = ["hit_heavy", "death_puff", "death_puff"];

    Widget? flash;
    float time, next = FirstPause, shaken;
    int frames;
    bool hasBurst, isDown;

    World World => (World)Node;

    /// <summary>Shows the fall of a team's palace.</summary>
    public static void Show(World world, int loser)
    {
        for (int i = 0; i < EntityViews.Instance!.Count; i++)
            if (EntityViews.Instance[i] is CharacterEntityView { Type: UnitType.Base } view && view.Team == loser)
                world.Attach(new PalaceFall(view));
    }

    protected override void OnCreate()
    {
        flash = Scene.Root.Add(new Widget
        {
            Look = "fill/#FFFFFF", Alpha = White, Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero,
            Size = Stage.DesignSize,
        });
        shaken = ShakeTime;
        Gather();
        FogOfWarClient.Dismiss(unit => unit.Post == null
            && (unit.Type == UnitType.Minion || !unit.Figure.Intersect(palace.Figure).IsEmpty));
    }

    /// <summary>Where the winners cheer: beside the palace, towards the middle of the map.</summary>
    static readonly Vector2[] posts = [new(6.2f, -2), new(7.9f, 1.3f), new(9.5f, -1.7f)];

    void Gather()
    {
        int winners = 0;
        bool isOnRight = palace.Ground.X > (GameData.Map.Left + GameData.Map.Right) / 2;
        var inwards = new Vector2(isOnRight ? -1 : 1, 1);
        for (int i = 0; i < EntityViews.Instance!.Count && winners < posts.Length; i++)
        {
            if (EntityViews.Instance[i] is not CharacterEntityView { Type: UnitType.Hero } hero) continue;
            if (hero.HasFallen || hero.BodyAlpha <= 0 || hero.Team == palace.Team) continue;
            hero.Post = palace.Ground + posts[winners] * inwards;
            winners++;
        }
    }

    protected override void OnUpdate(float step)
    {
        time += step;
        frames++;
        if (flash != null && frames > FlashFrames)
        {
            flash.Destroy();
            flash = null;
        }
        Tremble(step);
        if (isDown) return;
        if (time < Standing) Strike();
        else if (!hasBurst) Burst();
        else if (!IsRoofUp) Collapse();
    }

    bool IsRoofUp => palace.ClipPlayer is { Sequence: "death_loop" } or { Sequence: "death_explosion", Frame: < Crash };

    void Tremble(float step)
    {
        if (shaken <= 0) return;
        shaken = Math.Max(0, shaken - step);
        float force = Shake * shaken / ShakeTime;
        World.Position = new Vector2(MathF.Sin(time * 90), MathF.Cos(time * 70)) * force;
    }

    void Strike()
    {
        if (time < next) return;
        next = time + FirstPause + (LastPause - FirstPause) * time / Standing;
        var at = new Vector2((Random.Shared.NextSingle() * 2 - 1) * walls.X, Random.Shared.NextSingle() * walls.Y);
        Puff(blows[Random.Shared.Next(blows.Length)], at, 1.5f + Random.Shared.NextSingle());
        App.Sound.Play("hits/PhysicalHeavy", .5f);
    }

    void Burst()
    {
        hasBurst = true;
        Puff("hit_heavy", new(0, Top), 5);
        App.Sound.Play("hits/PhysicalHeavy");
    }

    void Collapse()
    {
        isDown = true;
        FogOfWarClient.Dismiss(static unit => unit.Post != null);            // the title shows the winners larger
        shaken = ShakeTime;
        Views.ShowEffect("rubble", palace.Ground, 0).SetRadius(Dust);
        foreach (float side in (float[])[-1, 1])
        {
            Puff("death_puff", new(side * walls.X * 1.3f, 0), 2.2f);
            Puff("death_puff", new(side * walls.X * .8f, -.3f), 1.5f);
        }
    }

    static PooledEntityViewUpdater Views => PooledEntityViewUpdater.Instance!;

    void Puff(string effect, Vector2 at, float size) =>
        Views.ShowPuff(effect, palace.Ground - new Vector2(0, .3f), at, size);
}

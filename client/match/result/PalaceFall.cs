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
    const float FlashAlpha = .8f;

    /// <summary>
    /// Seconds from the last hit until the ball of yarn on the palace bursts; and the first and last pause between the
    /// hits that are shown in this time. The pauses get shorter.
    /// </summary>
    const float BurstDelay = 3, FirstPause = .5f, LastPause = .1f;

    /// <summary>The frame of the palace's last clip in which the roof hits the ground.</summary>
    const float RoofFallFrame = 11;

    /// <summary>How far everything shakes, in canvas units, and for how many seconds.</summary>
    const float ShakeDistance = 6, ShakeTime = .3f;

    /// <summary>
    /// The area in which hits appear, the height of the ball of yarn, and the radius of the dust, in ground units from
    /// the palace's foot.
    /// </summary>
    static readonly Vector2 hitArea = new(2.6f, 5.2f);
    const float YarnHeight = 4.6f, DustRadius = 5.5f;
    static readonly string[] hitEffects = ["hit_heavy", "death_puff", "death_puff"];

    Widget? flash;
    float time, nextHitTime = FirstPause, shakeTimeLeft;
    int frameCount;
    bool hasBurst, hasCollapsed;

    World World => (World)Node;

    /// <summary>Shows the fall of a team's palace.</summary>
    public static void Show(World world, int losingTeam)
    {
        for (int i = 0; i < EntityViews.Instance!.Count; i++)
            if (EntityViews.Instance[i] is CharacterEntityView { Type: UnitType.Base } view && view.Team == losingTeam)
                world.Attach(new PalaceFall(view));
    }

    protected override void OnCreate()
    {
        flash = Scene.Root.Add(new Widget
        {
            Look = "fill/#FFFFFF", Alpha = FlashAlpha, Grow = Vector2.One, Anchor = Vector2.Zero, Pivot = Vector2.Zero,
            Size = Stage.DesignSize,
        });
        shakeTimeLeft = ShakeTime;
        PlaceWinners();
        FogOfWarClient.HideUnits(unit => unit.EndPosition == null
            && (unit.Type == UnitType.Minion || !unit.FigureBounds.Intersect(palace.FigureBounds).IsEmpty));
    }

    /// <summary>Where the winners cheer: beside the palace, towards the middle of the map.</summary>
    static readonly Vector2[] winnerPositions = [new(6.2f, -2), new(7.9f, 1.3f), new(9.5f, -1.7f)];

    void PlaceWinners()
    {
        int winnerCount = 0;
        bool isOnRight = palace.Ground.X > (GameData.Map.Left + GameData.Map.Right) / 2;
        var offsetFactor = new Vector2(isOnRight ? -1 : 1, 1);
        for (int i = 0; i < EntityViews.Instance!.Count && winnerCount < winnerPositions.Length; i++)
        {
            if (EntityViews.Instance[i] is not CharacterEntityView { Type: UnitType.Hero } hero) continue;
            if (hero.HasFallen || hero.BodyAlpha <= 0 || hero.Team == palace.Team) continue;
            hero.EndPosition = palace.Ground + winnerPositions[winnerCount] * offsetFactor;
            winnerCount++;
        }
    }

    protected override void OnUpdate(float frameTime)
    {
        time += frameTime;
        frameCount++;
        if (flash != null && frameCount > FlashFrames)
        {
            flash.Destroy();
            flash = null;
        }
        ShakeWorld(frameTime);
        if (hasCollapsed) return;
        if (time < BurstDelay) ShowHits();
        else if (!hasBurst) Burst();
        else if (!IsRoofUp) Collapse();
    }

    bool IsRoofUp =>
        palace.ClipPlayer is { ClipName: "death_loop" } or { ClipName: "death_explosion", Frame: < RoofFallFrame };

    void ShakeWorld(float frameTime)
    {
        if (shakeTimeLeft <= 0) return;
        shakeTimeLeft = Math.Max(0, shakeTimeLeft - frameTime);
        float force = ShakeDistance * shakeTimeLeft / ShakeTime;
        World.Position = new Vector2(MathF.Sin(time * 90), MathF.Cos(time * 70)) * force;
    }

    void ShowHits()
    {
        if (time < nextHitTime) return;
        nextHitTime = time + float.Lerp(FirstPause, LastPause, time / BurstDelay);
        var position = new Vector2((Random.Shared.NextSingle() * 2 - 1) * hitArea.X,
            Random.Shared.NextSingle() * hitArea.Y);
        ShowEffectInAir(hitEffects[Random.Shared.Next(hitEffects.Length)], position, 1.5f + Random.Shared.NextSingle());
        App.Sound.Play("hits/PhysicalHeavy", .5f);
    }

    void Burst()
    {
        hasBurst = true;
        ShowEffectInAir("hit_heavy", new(0, YarnHeight), 5);
        App.Sound.Play("hits/PhysicalHeavy");
    }

    void Collapse()
    {
        hasCollapsed = true;
        FogOfWarClient.HideUnits(static unit => unit.EndPosition != null);      // the title shows the winners larger
        shakeTimeLeft = ShakeTime;
        Views.ShowEffect("rubble", palace.Ground, 0).SetRadius(DustRadius);
        foreach (float side in (float[])[-1, 1])
        {
            ShowEffectInAir("death_puff", new(side * hitArea.X * 1.3f, 0), 2.2f);
            ShowEffectInAir("death_puff", new(side * hitArea.X * .8f, -.3f), 1.5f);
        }
    }

    static PooledEntityViewUpdater Views => PooledEntityViewUpdater.Instance!;

    void ShowEffectInAir(string effect, Vector2 offset, float size) =>
        Views.ShowEffectInAir(effect, palace.Ground - new Vector2(0, .3f), offset, size);
}

/*
 * Draws a simple bar above a unit and fills it from the unit's match data. The updater creates the
 * bar in OnStart; each late update then sets its visibility, passes health and energy as shares of
 * their maximum, and reports a changed level. The bar hangs on the canvas, not on the unit's node,
 * so the updater has to remove it when it is destroyed itself.
 */
using Velmora.Engine;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>A plain health bar with a name. It works without the other panels of the battle screen.</summary>
public sealed class HealthBar
{
    readonly EntityView unit;
    readonly Widget background, health, energy, level;

    /// <summary>Position relative to the unit's feet, in canvas units.</summary>
    public Vector2 positionCorrection = new(-80, -225);

    public HealthBar(EntityView unit, Node canvas, string name)
    {
        this.unit = unit;
        background = (Widget)canvas.Add(unit.Scene!.App.Screens.BuildPart("hud", "plainBar"));
        background.Anchor = Vector2.Zero;
        background.Pivot = Vector2.Zero;
        health = background.Find<Widget>("health");
        energy = background.Find<Widget>("energy");
        level = background.Find<Widget>("level");
        background.Find<Widget>("nick").Text = name;
    }

    public bool IsShown { set => background.Visible = value; }

    public void SetColor(Color colour) => background.Tint = colour;

    public void OnLevelChanged(int newLevel) => level.Text = Numbers.Format(newLevel);

    public void Show(float healthShare, float energyShare)
    {
        health.Fill = Math.Clamp(healthShare, 0, 1);
        energy.Fill = Math.Clamp(energyShare, 0, 1);
        background.Position = unit.World.ToCanvas(unit.Ground, unit.Height) + positionCorrection;
    }

    public void Destroy() => background.Destroy();
}

/// <summary>Gives a unit a plain health bar and keeps it up to date.</summary>
public sealed class HealthBarUpdater : Component
{
    HealthBar bar = null!;
    /// <summary>
    /// Last level shown, counted from 0. It is -1 until the first update, so that the starting
    /// level doesn't pop up as a level gain.
    /// </summary>
    int level = -1;

    EntityView View => (EntityView)Node;

    protected override void OnStart()
    {
        string name = View.Has<PlayerData>() ? GameManager.NameOf(View.Frame!, View.Entity) : "";
        bar = new(View, Scene.Root.Find("Canvas"), name);
    }

    protected override void OnLateUpdate(float time)
    {
        // A unit without a fog-of-war component counts as visible, because the pattern only
        // matches a component whose IsVisible is false.
        bar.IsShown = View.Has<CharacterData>() && !View.Get<CharacterData>().IsDead
            && View.GetComponent<FogOfWarClient>() is not { IsVisible: false };
        if (!View.Has<CharacterData>()) return;
        ref readonly var unit = ref View.Get<CharacterData>();
        ref readonly var stats = ref unit.BaseStats;
        bar.Show(Fp.SafeDiv(stats.Health.Value, stats.Health.MaxValue).ToFloat(),
            Fp.SafeDiv(stats.Energy.Value, stats.Energy.MaxValue).ToFloat());
        if (level == unit.Level) return;
        // The data counts levels from 0: a step from 2 to 3 shows level 4.
        if (level >= 0) FloatingText.Show(View, Numbers.FormatLevel(unit.Level + 1));
        level = unit.Level;
        bar.OnLevelChanged(level + 1);
    }

    /// <summary>
    /// The bar is still null if the component is destroyed before OnStart has run.
    /// </summary>
    protected override void OnDestroy() => bar?.Destroy();
}

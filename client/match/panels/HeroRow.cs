using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A hero's row in the scoreboard, with its player, level and respawn time, and a switch that mutes the player.
/// </summary>
public abstract unsafe class HeroRow
{
    readonly Node deathMask;
    readonly NumberLabel deathCD;                       // seconds until the hero respawns
    readonly NumberLabel level;
    readonly Toggle estoppelToggle;                     // mutes the player
    EntityRef entityRef;                                // the hero that the row shows
    bool isLocalHero;

    protected HeroRow(Node widgets)
    {
        Widgets = widgets;
        deathMask = widgets.Find("deathMask");
        deathCD = FindNumber("deathCD");
        level = FindNumber("level");
        estoppelToggle = new(widgets.Find<Widget>("estoppelToggle"), widgets.Find<Widget>("voice"),
            onLook: "mute", offLook: "speak");
        estoppelToggle.Changed += SetMuted;
    }

    public Node Widgets { get; }

    internal static string GetNameColour(bool isLocalHero, bool isTeamMate)
    {
        if (isLocalHero) return "#FFD800";
        return isTeamMate ? "#83E0F5" : "#FF7273";
    }

    private protected NumberLabel FindNumber(string id) => new(Widgets.Find<Widget>(id));

    void SetMuted(bool isMuted)
    {
        if (GameManager.Instance?.Estoppel is not { } mutedHeroes) return;
        mutedHeroes.Remove(entityRef);
        if (isMuted) mutedHeroes.Add(entityRef);
    }

    /// <param name="localTeamID">the viewer's team</param>
    protected void Show(Frame frame, int localTeamID, in CharacterProxy hero)
    {
        bool isNowLocalHero = GameManager.IsLocalPlayer(hero.Entity, true);  // spectators can follow another hero
        if (entityRef != hero.Entity || isLocalHero != isNowLocalHero) Init(frame, localTeamID, hero, isNowLocalHero);
        ref readonly var unit = ref *hero.CharacterData;
        estoppelToggle.Set(GameManager.Instance?.Estoppel.Contains(entityRef) == true, silent: true);
        deathMask.Visible = unit.IsDead;
        if (unit.IsDead) deathCD.Show((int)unit.Cooldown + 1);
        else deathCD.Clear();
        level.Show(unit.Level + 1);
    }

    void Init(Frame frame, int localTeamID, in CharacterProxy hero, bool isNowLocalHero)
    {
        entityRef = hero.Entity;
        isLocalHero = isNowLocalHero;
        bool isTeamMate = hero.CharacterData->TeamID == localTeamID;
        (Widgets.Find("blueImg").Visible, Widgets.Find("redImage").Visible) = (isTeamMate, !isTeamMate);
        (Widgets.Find("ownerBg").Visible, Widgets.Find("estoppelToggle").Visible) = (isLocalHero, !isLocalHero);
        var icon = Widgets.Find<Widget>("heroIcon");
        icon.Look = "avatar/" + HeroLooks.GetDrawing(entityRef);
        icon.Flip = !isTeamMate;
        Widgets.Find<Widget>("heroName").Text = GameManager.HeroNameOf(frame, entityRef);
        Widgets.Find<Widget>("playerName").Text =
            $"<color={GetNameColour(isLocalHero, isTeamMate)}>{GameManager.NameOf(frame, entityRef)}</color>";
    }
}

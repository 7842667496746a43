/*
 * Shows the state of one hero in a set of existing widgets. The constructor finds the parts and
 * leaves the default avatar visible until SetInfo first receives a hero. SetInfo calls Init if the
 * hero differs from the last one, and then updates the values that change during the match from
 * the frame it is given.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// One of the six portraits at the top, with the hero's level and respawn time. For team mates, and for spectators, it
/// also shows the health and whether the third skill is ready.
/// </summary>
public sealed unsafe class MiniHeroItem
{
    const float LowHealth = .333f;

    static readonly Color SkillReadyGreen = new(80, 220, 60), SkillReadyGrey = new(70, 70, 70),
        NormalHealthColor = new(10, 170, 40), LowHealthColor = new(200, 70, 20);

    readonly Node widgets, deathMask, HealthNode, SkillReadyNode;
    readonly Node Raise;                                // the stake in a ladder match
    readonly Widget heroIcon, HealthBar, SkillReadyImage;
    readonly NumberLabel deathCD, level, RaiseCount;
    /// <summary>
    /// The hero that Init last prepared the portrait for. It spares SetInfo from setting the
    /// picture and frames on each call.
    /// </summary>
    EntityRef entityRef;

    public MiniHeroItem(Node widgets)
    {
        this.widgets = widgets;
        deathMask = widgets.Find("deathMask");
        HealthNode = widgets.Find("HealthNode");
        SkillReadyNode = widgets.Find("SkillReadyNode");
        Raise = widgets.Find("Raise");
        heroIcon = widgets.Find<Widget>("heroIcon");
        HealthBar = widgets.Find<Widget>("HealthBar");
        SkillReadyImage = widgets.Find<Widget>("SkillReadyImage");
        deathCD = new(widgets.Find<Widget>("deathCD"));
        level = new(widgets.Find<Widget>("level"));
        RaiseCount = new(widgets.Find<Widget>("RaiseCount"));
        // No hero uses this portrait yet.
        foreach (var part in (Node[])[heroIcon, HealthNode, SkillReadyNode, deathMask]) part.Visible = false;
        deathCD.Clear();
        level.Clear();
        widgets.Find("defaultAvatar").Visible = true;
    }

    /// <summary>Whether a hero uses this portrait in the match.</summary>
    public bool IsUsed { set => widgets.Visible = value; }

    public void SetInfo(Frame frame, in CharacterProxy hero, int localTeam)
    {
        ref readonly var unit = ref *hero.CharacterData;
        bool areDetailsVisible = unit.TeamID == localTeam || MatchSimulation.Mode == RunMode.Spectating;
        // Must come before the updates below, because Init resets the visibility of the stake and
        // of the health.
        if (entityRef != hero.Entity) Init(hero.Entity, unit.TeamID == localTeam, areDetailsVisible);
        deathMask.Visible = unit.IsDead;
        // Rounds the remaining seconds up, so the label doesn't reach 0 while the hero is dead:
        // 4.3 shows 5, and .2 shows 1.
        if (unit.IsDead) deathCD.Show((int)unit.Cooldown + 1);
        else deathCD.Clear();
        // Levels count from 0 in the simulation, but from 1 on the screen.
        level.Show(unit.Level + 1);
        if (areDetailsVisible) ShowHealthAndSkill(frame, hero);
        if (MatchSimulation.ModeType != MatchModeType.LadderMatching) return;
        Raise.Visible = true;
        RaiseCount.Show((int)hero.PlayerData->RaiseCount + HeroResult.GameStake);
    }

    void Init(EntityRef hero, bool isTeamMate, bool areDetailsVisible)
    {
        entityRef = hero;
        heroIcon.Look = "face/" + HeroLooks.GetDrawing(hero);
        heroIcon.Visible = true;
        heroIcon.Flip = !isTeamMate;
        Raise.Visible = false;
        widgets.Find("defaultAvatar").Visible = false;
        (widgets.Find("SameTeamFrame").Visible, widgets.Find("EmenyTeamFrame").Visible) = (isTeamMate, !isTeamMate);
        // For an opponent's hero, both nodes stay hidden after this, since SetInfo then skips
        // ShowHealthAndSkill.
        HealthNode.Visible = SkillReadyNode.Visible = areDetailsVisible;
    }

    void ShowHealthAndSkill(Frame frame, in CharacterProxy hero)
    {
        ref readonly var unit = ref *hero.CharacterData;
        ref readonly var health = ref unit.BaseStats.Health;
        HealthNode.Visible = !unit.IsDead;
        // The modifier raises or lowers the maximum, so it belongs in the divisor. With 250 of
        // 1000 the bar is a quarter full and gets the colour for low health; the clamp keeps the
        // bar between empty and full.
        float share = Fp.SafeDiv(health.ModifiedValue, health.MaxValue + health.Modifier).ToFloat();
        HealthBar.Fill = Math.Clamp(share, 0, 1);
        HealthBar.Tint = HealthBar.Fill <= LowHealth ? LowHealthColor : NormalHealthColor;
        var thirdSkill = hero.Abilities->GetAbility(frame, AbilityType.Skill_3);
        // A skill that hasn't been learned stays grey even if its time is 0. The null check must
        // precede the access to TimeControl.
        bool isReady = unit.InputInfo.Skill3Level > 0 && thirdSkill != null && thirdSkill->TimeControl.Time <= 0;
        SkillReadyImage.Tint = isReady ? SkillReadyGreen : SkillReadyGrey;
    }
}

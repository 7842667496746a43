/*
 * Looks up the nodes of the control effects once in OnCreate and afterwards only changes their
 * visibility, scale and alpha. The indexer hands out the SkillButtonEffects of a skill, and the
 * press and release methods here act on the same objects. Attack flashes come from pools that grow
 * on demand; SkillButtonEffects.Play hides a flash when it ends, which makes it free for reuse.
 */
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Animates the controls: attacks flash, held skills grow, and skills that can be learned pulse.</summary>
public sealed class MobileControllerSpecialEffects : Component
{
    const float PulseRate = 5, scaleButtonPressedMultiplier = 1.1f;

    SkillButtonEffects[] skills = [];
    Widget[] skillLevelUpButtonEffects = [];
    Node[] graphics = [];                               // all nodes of these animations
    List<Widget>[] atkEffectPool = [];                  // the flashes of each attack button
    float pulsePhase;

    protected override void OnCreate()
    {
        skills = [.. Enumerable.Range(0, 3).Select(i => new SkillButtonEffects(Node.Find("UiSkill" + i)))];
        skillLevelUpButtonEffects = [.. Enumerable.Range(0, 3).Select(i => Node.Find<Widget>("UiLevelUpSkill" + i))];
        string[] flashes = ["atkEffect", "towerEffect", "minionEffect"];
        atkEffectPool = [.. flashes.Select(id => new List<Widget> { Node.Find<Widget>(id) })];
        // Toggle sets the alpha of the flashes' parents, because Play keeps writing the alpha of a
        // running flash and would overwrite it there. Flashes that are added later get the same
        // parent.
        graphics = [Node.Find("MobileControllerFX"), .. atkEffectPool.Select(flashes => flashes[0].Parent!)];
        Node.Attach(new Listener(EventTypeName.CONTROLLER_TOGGLE_FX, Toggle));
    }

    void Toggle(UEvent e)
    {
        foreach (var graphic in graphics) graphic.Alpha = ((BoolData)e.eventParams!).value ? 1 : 0;
    }

    public SkillButtonEffects this[int skill] => skills[skill];

    public void SetHero(EntityRef hero)
    {
        for (int i = 0; i < skills.Length; i++)
            skills[i].SetImage($"skill/{HeroLooks.RemoveSkinSuffix(HeroLooks.GetDrawing(hero))}_{i + 1}");
    }

    public void AttackPressed() => Flash(0);
    public void TowerBaseAttackPressed() => Flash(1);
    public void MinionAttackPressed() => Flash(2);

    /// <summary>
    /// Shows a flash on an attack button. Each attack gets its own flash, because the previous one may not have ended.
    /// </summary>
    void Flash(int button)
    {
        var flashes = atkEffectPool[button];
        var freeFlash = flashes.Find(static flash => !flash.Visible);
        if (freeFlash == null)
        {
            // OnCreate puts one flash in the pool, so there is a model to copy.
            var firstFlash = flashes[0];
            freeFlash = firstFlash.Parent!.Add(new Widget
            {
                Look = firstFlash.Look, Position = firstFlash.Position, Size = firstFlash.Size,
                Anchor = firstFlash.Anchor, Pivot = firstFlash.Pivot, Grow = firstFlash.Grow,
            });
            flashes.Add(freeFlash);
        }
        SkillButtonEffects.Play(freeFlash);
    }

    public void SkillButtonPressed(int skill) => skills[skill].SetButtonScale(scaleButtonPressedMultiplier);
    public void SkillButtonReleased(int skill) => skills[skill].SetButtonScale(1);

    public void ShowSkillLevelUpButtonEffects(ReadOnlySpan<bool> canLevelUp)
    {
        for (int i = 0; i < canLevelUp.Length; i++)
        {
            var button = skillLevelUpButtonEffects[i];
            // Visible still holds the previous state here, so the flight starts only when a button
            // changes from hidden to shown. It must be read before it is set below.
            if (canLevelUp[i] && !button.Visible && EntityViews.Instance is { HasJumped: false })
                HeroGainAnimation.FlyFromHero(button);
            button.Visible = canLevelUp[i];
        }
    }

    protected override void OnUpdate(float time)
    {
        // The phase is in radians: at 5 per second a pulse takes 2π / 5, about 1.26 seconds, while
        // the scale runs between .94 and 1.06.
        pulsePhase += time * PulseRate;
        foreach (var button in skillLevelUpButtonEffects) button.Scale = 1 + .06f * MathF.Sin(pulsePhase);
    }
}

using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Animates the controls: attacks flash, held skills grow, and skills that can be learned pulse.</summary>
public sealed class MobileControllerSpecialEffects : Component
{
    const float PulseRate = 5, scaleButtonPressedMultiplier = 1.1f;

    SkillButtonEffects[] skills = [];
    Widget[] skillLevelUpButtonEffects = [];
    Node[] graphics = [];
    List<Widget>[] atkEffectPool = [];
    float beat;

    protected override void OnCreate()
    {
        skills = [.. Enumerable.Range(0, 3).Select(i => new SkillButtonEffects(Node.Find("UiSkill" + i)))];
        skillLevelUpButtonEffects = [.. Enumerable.Range(0, 3).Select(i => Node.Find<Widget>("UiLevelUpSkill" + i))];
        string[] flashes = ["atkEffect", "towerEffect", "minionEffect"];
        atkEffectPool = [.. flashes.Select(id => new List<Widget> { Node.Find<Widget>(id) })];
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
            skills[i].SetImage($"skill/{HeroLooks.WithoutSkin(HeroLooks.FolderOf(hero))}_{i + 1}");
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
        var free = flashes.Find(static flash => !flash.Visible);
        if (free == null)
        {
            var first = flashes[0];
            free = first.Parent!.Add(new Widget
            {
                Look = first.Look, Position = first.Position, Size = first.Size, Anchor = first.Anchor,
                Pivot = first.Pivot, Grow = first.Grow,
            });
            flashes.Add(free);
        }
        SkillButtonEffects.Play(free);
    }

    public void SkillButtonPressed(int skill) => skills[skill].SetButtonScale(scaleButtonPressedMultiplier);
    public void SkillButtonReleased(int skill) => skills[skill].SetButtonScale(1);

    public void ShowSkillLevelUpButtonEffects(ReadOnlySpan<bool> shown)
    {
        for (int i = 0; i < shown.Length; i++)
        {
            var button = skillLevelUpButtonEffects[i];
            if (shown[i] && !button.Visible && EntityViews.Instance is { HasJumped: false })
                HeroGainAnimation.FromHero(button);
            button.Visible = shown[i];
        }
    }

    protected override void OnUpdate(float time)
    {
        beat += time * PulseRate;
        foreach (var button in skillLevelUpButtonEffects) button.Scale = 1 + .06f * MathF.Sin(beat);
    }
}

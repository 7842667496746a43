/*
 * Changes the look of three skill buttons, whose nodes are found by name below a canvas. Find must
 * run first, because the other methods use the nodes it stores. Callers then push the current
 * state in, with skills numbered from 0 to 2, and the flashes share one tweened animation in Play.
 */
using Velmora.Screen.Motion;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>The faces of the skill buttons: picture, cooldown, learned levels, and the flashes when something happens.</summary>
public sealed class SkillEffects
{
    const float Flash = .45f;

    Node root = null!;
    Node[] skills = [], levelUps = [];
    /// <summary>
    /// No skill has level -1, so the first ShowLevels call also draws level 0 with its mask.
    /// </summary>
    readonly int[] shownLevels = [-1, -1, -1];

    public void Find(Node canvas)
    {
        root = canvas;
        skills = [.. Enumerable.Range(0, 3).Select(i => canvas.Find("UiSkill" + i))];
        levelUps = [.. Enumerable.Range(0, 3).Select(i => canvas.Find("UiLevelUpSkill" + i))];
    }

    public void SetHero(EntityRef hero)
    {
        for (int i = 0; i < 3; i++) skills[i].Find<Widget>("image").Look = $"skill/{HeroLooks.FolderOf(hero)}_{i + 1}";
    }

    public void SetNonRelease(int skill, bool isLocked) => skills[skill].Find("nonRelease").Visible = isLocked;

    public void ShowLevels(int first, int second, int third, ReadOnlySpan<bool> canLearn)
    {
        ReadOnlySpan<int> levels = [first, second, third];
        for (int i = 0; i < 3; i++)
        {
            // Comes before the level check, because a skill can become learnable while its level
            // stays the same.
            levelUps[i].Visible = canLearn[i];
            if (shownLevels[i] == levels[i]) continue;
            shownLevels[i] = levels[i];
            skills[i].Find("notLevelUpMask").Visible = levels[i] == 0;
            // Level 2 shows l1 and l2 and hides l3 to l6; marks that a button doesn't have are
            // skipped.
            for (int l = 1; l <= 6; l++)
                if (skills[i].Seek("l" + l) is { } claw) claw.Visible = l <= levels[i];
        }
    }

    public void UpdateCooldown(int skill, Fp left, Fp whole)
    {
        var mask = skills[skill].Find<Widget>("cdMask");
        mask.Visible = left > 0;
        // With 3 of 12 seconds left the mask is a quarter full. The limit of 1 covers a remaining
        // time above the whole one.
        if (left > 0) mask.Fill = Math.Min(1, Fp.SafeDiv(left, whole).ToFloat());
        var image = skills[skill].Find<Widget>("image");
        if (image.Detail.Grey != left > 0) image.Detail = image.Detail with { Grey = left > 0 };
        skills[skill].Find<Widget>("ring").Look = left > 0 ? "toe_off" : "toe";
    }

    public void ActivateSkill(App app, int skill) => Play(app, skills[skill].Find("activate"));
    public void ReadySkill(App app, int skill) => Play(app, skills[skill].Find("ready"));
    public void SkillLevelUp(App app, int skill) => Play(app, skills[skill].Find("lvlup"));
    public void AttackPressed(App app, string flash) => Play(app, root.Find(flash));

    static void Play(App app, Node flash)
    {
        // An older animation of this flash would otherwise write to the same node and hide it at
        // its own end, in the middle of the new one.
        app.Tweens.Kill(flash);
        flash.Visible = true;
        app.Tweens.Run(flash, Flash, t => (flash.Alpha, flash.Scale, flash.Visible) = (1 - t, 1 + t * .25f, t < 1), Ease.Out);
    }
}

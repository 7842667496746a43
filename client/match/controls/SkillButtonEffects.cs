using Velmora.Screen.Motion;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Shows the state of a skill button: its picture, cooldown, level, the skill's remaining duration, and flashes.
/// </summary>
public sealed class SkillButtonEffects(Node node)
{
    const float FlashTime = .45f;

    readonly Node button = node.Find("button");
    readonly Node notLevelUpMask = node.Find("notLevelUpMask");             // shown until the skill has been learned
    readonly Node nonRelease = node.Find("nonRelease");                     // shown while the hero can't use the skill
    readonly Widget image = node.Find<Widget>("image"), cdMask = node.Find<Widget>("cdMask"),
        ring = node.Find<Widget>("ring"), durationImage = node.Find<Widget>("durationImage");

    /// <summary>Flashes for a skill that is used, becomes ready, or gets a new level.</summary>
    readonly Node activate = node.Find("activate"), ready = node.Find("ready"), lvlup = node.Find("lvlup");
    readonly Node[] skillLevels = [.. node.FindAll<Node>("skillLevels")];   // one mark for each level
    int shownLevel = -1;

    public void SetImage(string look) => image.Look = look;
    public void SetButtonScale(float scale) => button.Scale = scale;

    /// <summary>Makes the button translucent while a hero is behind it.</summary>
    public void FadeOverHero(bool isOverHero, float time) => InputManager.FadeOverHero(button, isOverHero, time);

    /// <summary>Shows whether the hero can't use the skill at the moment.</summary>
    public void SetNonRelease(bool isLocked) => nonRelease.Visible = isLocked;

    public void SetLevel(int level)
    {
        if (shownLevel == level) return;
        shownLevel = level;
        notLevelUpMask.Visible = level == 0;
        for (int i = 0; i < skillLevels.Length; i++) skillLevels[i].Visible = i < level;
    }

    /// <summary>Shows the remaining cooldown as a mask, which is full directly after the skill was used.</summary>
    public void UpdateCooldown(Fp secondsLeft, Fp totalSeconds, bool isDead)
    {
        bool isGrey = secondsLeft > 0 || isDead;
        cdMask.Visible = secondsLeft > 0;
        if (secondsLeft > 0) cdMask.Fill = Math.Min(1, Fp.SafeDiv(secondsLeft, totalSeconds).ToFloat());
        if (image.Detail.Grey != isGrey) image.Detail = image.Detail with { Grey = isGrey };
        ring.Look = isGrey || shownLevel == 0 ? "toe_off" : "toe";
    }

    /// <summary>Shows the remaining duration of the skill as a ring around the button.</summary>
    public void ShowDuration(Fp secondsLeft, Fp totalSeconds)
    {
        durationImage.Visible = secondsLeft > 0;
        if (secondsLeft > 0) durationImage.Fill = Math.Min(1, Fp.SafeDiv(secondsLeft, totalSeconds).ToFloat());
    }

    public void ShowActivateEffect() => Play(activate);
    public void ShowReadyEffect() => Play(ready);
    public void ShowLvlupEffect() => Play(lvlup);

    internal static void Play(Node flash)
    {
        var tweens = flash.Scene!.App.Tweens;
        tweens.Kill(flash);
        flash.Visible = true;
        tweens.Run(flash, FlashTime, t =>
        {
            flash.Alpha = 1 - t;
            flash.Scale = 1 + t * .25f;
            flash.Visible = t < 1;
        }, Ease.Out);
    }
}

using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Celebrates a new player level on the home screen: the number leaps out of the player's badge, stays for a moment,
/// and flies back.
/// </summary>
sealed class LevelUpCelebration(Node home)
{
    const float LeapTime = .45f, StayTime = 1.5f;

    /// <summary>Duration of the whole celebration, in seconds.</summary>
    public const float Duration = 2 * LeapTime + StayTime;

    static readonly PerPlayer<int> celebratedLevel = new();

    static int Level => UserManager.Instance.PlayerLevel;

    /// <returns>whether a celebration has started</returns>
    public bool Show()
    {
        if (!PlayerLevel.IsKnown || celebratedLevel.Value == Level) return false;
        bool isNew = celebratedLevel.Value > 0 && Level > celebratedLevel.Value;
        celebratedLevel.Value = Level;
        if (isNew) Celebrate();
        return isNew;
    }

    void Celebrate()
    {
        var (scene, badge) = (home.Scene!, home.Find("level"));
        var celebration = scene.Root.Add(scene.App.Screens.BuildPart("rewards", "newLevel"));
        celebration.Position = Vector2.Zero;
        celebration.Attach(new Celebration());
        var (sign, start) = (celebration.Find("sign"), badge.Bounds.Middle - scene.Root.Bounds.Middle);
        sign.Find("rays").Attach(new SlowRotation());
        sign.Find<Widget>("number").Text = Numbers.Format(Level);
        GUISoundManager.Instance?.PlayStarIncreaseSound();
        scene.App.Tweens.Run(sign, LeapTime, Fly, Ease.OutBack);
        scene.App.Tweens.Run(sign, LeapTime, t => Fly(1 - t), Ease.In, delay: LeapTime + StayTime, onEnd: () =>
        {
            celebration.Destroy();
            GlowEffect.Highlight(badge, badge);
        });

        void Fly(float t)
        {
            sign.Position = start * (1 - t);
            sign.Scale = .1f + .9f * t;
            celebration.Alpha = Math.Min(1, 3 * t);
        }
    }
}

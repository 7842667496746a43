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
    public const float Lasts = 2 * LeapTime + StayTime;

    static readonly PerPlayer<int> seen = new();

    static int Level => UserManager.Instance.PlayerLevel;

    /// <returns>whether a celebration has started</returns>
    public bool Show()
    {
        if (!PlayerLevel.IsKnown || seen.Value == Level) return false;
        bool isNew = seen.Value > 0 && Level > seen.Value;
        seen.Value = Level;
        if (isNew) Celebrate();
        return isNew;
    }

    void Celebrate()
    {
        var (scene, badge) = (home.Scene!, home.Find("level"));
        var moment = scene.Root.Add(scene.App.Screens.Part("rewards", "newLevel"));
        moment.Position = Vector2.Zero;
        moment.Attach(new Celebration());
        var (sign, from) = (moment.Find("sign"), badge.Bounds.Middle - scene.Root.Bounds.Middle);
        sign.Find("rays").Attach(new Turning());
        sign.Find<Widget>("number").Text = Numbers.Format(Level);
        GUISoundManager.Instance?.PlayStarIncreaseSound();
        scene.App.Tweens.Run(sign, LeapTime, Fly, Ease.OutBack);
        scene.App.Tweens.Run(sign, LeapTime, t => Fly(1 - t), Ease.In, wait: LeapTime + StayTime, then: () =>
        {
            moment.Destroy();
            GlowEffect.Attach(badge, badge);
        });

        void Fly(float t)
        {
            sign.Position = from * (1 - t);
            sign.Scale = .1f + .9f * t;
            moment.Alpha = Math.Min(1, 3 * t);
        }
    }
}

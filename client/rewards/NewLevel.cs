using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>Who has risen a level sees it when he is at home again: it leaps out of his badge, stands over the cats, and goes back there.</summary>
sealed class NewLevel(Node home)
{
    const float Leaping = .45f, Stays = 1.5f;

    /// <summary>In seconds, from one end to the other.</summary>
    public const float Lasts = 2 * Leaping + Stays;

    static readonly PerPlayer<int> seen = new();

    static int Level => UserManager.Instance.PlayerLevel;

    /// <returns>whether there is something to see now</returns>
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
        moment.At = Vector2.Zero;
        var (sign, from) = (moment.Find("sign"), badge.Place.Middle - scene.Root.Place.Middle);
        sign.Find("rays").Attach(new Turning());
        sign.Find<Widget>("number").Text = Numbers.Of(Level);
        GUISoundManager.Instance?.PlayStarIncreaseSound();
        scene.App.Tweens.Run(sign, Leaping, Fly, Ease.OutBack);
        scene.App.Tweens.Run(sign, Leaping, t => Fly(1 - t), Ease.In, wait: Leaping + Stays, then: () =>
        {
            moment.Destroy();
            Glory.On(badge, badge);
        });

        void Fly(float t) => (sign.At, sign.Scale, moment.Alpha) = (from * (1 - t), .1f + .9f * t, Math.Min(1, 3 * t));
    }
}

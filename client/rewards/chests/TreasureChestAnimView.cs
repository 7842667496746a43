using Velmora.Client.Heroes;
using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>What came out of a chest, card by card.</summary>
sealed class TreasureChestAnimView() : Panel("", "card", opens: static _ => { }, closes: static _ => { })
{
    [Id] readonly Widget card = null!, cardIcon = null!, qualityTxt = null!, nameTxt = null!, countTxt = null!, cashCount = null!,
        remaining = null!, remainingTxt = null!, collectBtn = null!, collectAllBtn = null!;
    [Id] readonly Node inheritObj = null!, cashObj = null!;

    IReadOnlyList<RewardInfo> rewards = [];
    Action onComplete = static () => { };
    Vector2 place;
    int index;

    protected override void OnCreate()
    {
        place = card.At;
        collectBtn.Clicked += () =>
        {
            if (++index < rewards.Count) Turn();
            else Complete();
        };
        collectAllBtn.Clicked += Complete;
        Exit = collectAllBtn;
    }

    public void Show(IReadOnlyList<RewardInfo> rewards, Action onComplete)
    {
        (this.rewards, this.onComplete, index) = (rewards, onComplete, 0);
        Open();
        Turn();
    }

    /// <summary>Who is quick sees the next card at once.</summary>
    void Turn()
    {
        GUISoundManager.Instance?.PlayCardWooshSound();
        var reward = rewards[index];
        var piece = reward as RewardInheritInfo;
        (card.Look, cardIcon.Look, nameTxt.Text) = (RewardRow.CellOf(reward), reward.icon, MenuManager.Localization(reward.name));
        (countTxt.Text, remainingTxt.Text) = ("x" + Numbers.Of(reward.count), "x" + Numbers.Of(rewards.Count - index - 1));
        remaining.Visible = index + 1 < rewards.Count;
        (qualityTxt.Visible, inheritObj.Visible, cashObj.Visible) = (piece != null, piece != null, piece == null);
        if (piece == null) cashCount.Text = Numbers.Of(UserManager.Instance.Cash);
        else
        {
            var (name, quality) = InheritItem.Colours(piece.quality);
            (qualityTxt.Text, qualityTxt.Tint, nameTxt.Style) =
                (MenuManager.Localization(TreasureChestInfo.Qualities[(int)piece.quality - 1]), quality, nameTxt.Style with { Colour = name });
            RewardRow.ShowProgress(card, piece.Owned);
        }
        App.Tweens.Kill(card);
        App.Tweens.Run(card, .3f, t => (card.At, card.Scale, card.Alpha) = (place + new Vector2(0, 260 * (1 - t)), .4f + .6f * t, Math.Clamp(t * 2, 0, 1)),
            Ease.OutBack);
    }

    void Complete()
    {
        Close();
        onComplete();
    }
}

using Velmora.Client.Heroes;
using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// The opening of a chest: it shakes, the lid flies off, and the contents leap out card by card. A tap on the chest
/// skips the shaking.
/// </summary>
sealed class TreasureChestAnimView() : Panel("", "card", opens: static _ => { }, closes: static _ => { })
{
    /// <summary>Distance from a card's final position down to the open chest, in canvas units.</summary>
    const float ChestDistance = 70;

    /// <summary>Covers the window while the chest opens, and contains the chest.</summary>
    [Id] readonly Widget opening = null!;
    [Id] readonly Widget chestLid = null!, chestBase = null!;

    /// <summary>The chest: lid and base.</summary>
    [Id] readonly Node opened = null!;
    [Id] readonly Widget card = null!, cardIcon = null!, qualityTxt = null!, nameTxt = null!, countTxt = null!,
        cashCount = null!, remaining = null!, remainingTxt = null!, collectBtn = null!, collectAllBtn = null!;

    // details on a card with parts of an heirloom, and on a card with tickets
    [Id] readonly Node inheritObj = null!, cashObj = null!;

    IReadOnlyList<RewardInfo> rewards = [];
    Action onComplete = static () => { };
    Vector2 cardPlace, chestPlace, lidPlace;

    /// <summary>Index of the card that the player sees.</summary>
    int index;

    protected override void OnCreate()
    {
        cardPlace = card.Position;
        chestPlace = opened.Position;
        lidPlace = chestLid.Position;
        opening.Clicked += OpenChest;
        collectBtn.Clicked += () =>
        {
            index++;
            if (index < rewards.Count) ShowCard();
            else Complete();
        };
        collectAllBtn.Clicked += Complete;
        CloseButton = collectAllBtn;
    }

    public void Show(TreasureChestType chest, IReadOnlyList<RewardInfo> rewards, Action onComplete)
    {
        this.rewards = rewards;
        this.onComplete = onComplete;
        index = 0;
        chestBase.Look = TreasureChestView.PictureOf(chest, "base_");
        chestLid.Look = TreasureChestView.PictureOf(chest, "lid_");
        opened.Position = chestPlace;
        opened.Scale = 1;
        opened.Alpha = 1;
        chestLid.Position = lidPlace;
        chestLid.Rotation = 0;
        chestLid.Alpha = 1;
        ShowCards(false);
        Open();
        ChestOpening.Shake(opened, OpenChest);
    }

    void ShowCards(bool areVisible)
    {
        opening.Visible = opening.TakesTouches = !areVisible;
        foreach (var part in (Node[])[card, remaining, collectBtn, collectAllBtn]) part.Visible = areVisible;
    }

    /// <summary>Opens the chest after it has shaken, or earlier if the player taps it. Runs only once.</summary>
    void OpenChest()
    {
        if (card.Visible) return;
        App.Tweens.Kill(opened);
        ShowCards(true);
        opening.Visible = true;
        GUISoundManager.Instance?.PlayOpenChestSound();
        ChestOpening.FlyOpen(opened, chestLid, () => opening.Visible = false);
        ShowCard(startDistance: ChestDistance, delay: ChestOpening.FlyTime / 5);
    }

    /// <summary>Shows the current card at once, even if the previous one is moving.</summary>
    /// <param name="startDistance">distance below the card's final position at which its movement starts</param>
    void ShowCard(float startDistance = 260, float delay = 0)
    {
        GUISoundManager.Instance?.PlayCardWooshSound();
        var reward = rewards[index];
        var heirloomReward = reward as RewardInheritInfo;
        card.Look = RewardRow.GetBackgroundLook(reward);
        cardIcon.Look = reward.icon;
        nameTxt.Text = MenuManager.Localization(reward.name);
        countTxt.Text = "x" + Numbers.Format(reward.count);
        remainingTxt.Text = "x" + Numbers.Format(rewards.Count - index - 1);
        remaining.Visible = index + 1 < rewards.Count;
        qualityTxt.Visible = heirloomReward != null;
        inheritObj.Visible = heirloomReward != null;
        cashObj.Visible = heirloomReward == null;
        if (heirloomReward == null) cashCount.Text = Numbers.Format(UserManager.Instance.Cash);
        else
        {
            var (name, quality) = InheritItem.GetColours(heirloomReward.quality);
            qualityTxt.Text = MenuManager.Localization(TreasureChestInfo.Qualities[(int)heirloomReward.quality - 1]);
            qualityTxt.Tint = quality;
            nameTxt.Style = nameTxt.Style with { Colour = name };
            RewardRow.ShowProgress(card, heirloomReward.Owned);
        }
        App.Tweens.Kill(card);
        card.Alpha = 0;
        App.Tweens.Run(card, .3f, t => (card.Position, card.Scale, card.Alpha) =
            (cardPlace + new Vector2(0, startDistance * (1 - t)), .4f + .6f * t, Math.Clamp(t * 2, 0, 1)),
            Ease.OutBack, delay: delay);
    }

    void Complete()
    {
        Close();
        onComplete();
    }
}

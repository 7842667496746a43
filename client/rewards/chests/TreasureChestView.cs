using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>
/// Shows the next chest, and above it the path to all big chests. The gold button opens all chests for which the player
/// has keys.
/// </summary>
public sealed class TreasureChestView()
    : Panel("chests", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float PulseTime = .3f, PulseSize = .25f;

    [Id] readonly Widget keyTxt = null!, iconImg = null!, slider = null!, keyProgressBarValueTxt = null!,
        chestNameTxt = null!, cashCountTxt = null!, openSmallTreasureChestBtn = null!, openBigTreasureChestBtn = null!;
    [Id] readonly Node keyProgressBar = null!;

    /// <summary>A dot with the number of small chests that the player can open.</summary>
    [Id] readonly Node smallTreasureTxt = null!;
    [Id("way")] readonly ScrollList pathList = null!;
    [Id] readonly ScrollList cardSlots = null!;

    /// <summary>All chests on the path. The big chest of a stage comes after its small ones.</summary>
    static readonly (int Stage, int Step)[] path = [.. ChestStage.BigChests.SelectMany(ListSteps)];

    static IEnumerable<(int Stage, int Step)> ListSteps(TreasureChestType bigChest, int stage) =>
        Enumerable.Range(0, TreasureChestInfo.Of(bigChest).SmallChestsNeeded + 1).Select(step => (stage, step));

    /// <summary>The visible small chests, each with its index on the path.</summary>
    readonly Dictionary<Node, int> smallChests = [];

    TreasureChestPopUp treasureChestPopUp = null!;
    TreasureChestAnimView treasureChestAnimView = null!;

    /// <summary>The content of everything that the gold button opens.</summary>
    TreasureChestInfo nextChest = null!;
    float animationTime;

    /// <summary>
    /// Fills a button with which other screens open this panel. It shows the progress towards the next big chest, and
    /// the number of chests that can be opened.
    /// </summary>
    public static void ShowOn(Widget button)
    {
        var current = TreasureChest.CurrentStage;
        button.Find<Widget>("chestIcon").Look = PictureOf(current.BigChest);
        string name = MenuManager.Localization(TreasureChestInfo.Of(current.BigChest).name);
        button.Find<Widget>("chestProgress").Text = $"{name} {current.Opened}/{current.SmallChestsNeeded}";
        int chests = TreasureChest.OpenableCount;
        button.Find("greenDot").Visible = chests > 0;
        button.Find<Widget>("greenDotCountTxt").Text = Numbers.FormatForDot(chests);
    }

    public static string PictureOf(TreasureChestType type, bool isLarge = false) =>
        PictureOf(type, isLarge ? "big_" : "");

    /// <param name="part">prefix of the image, such as "lid_" or "base_"</param>
    public static string PictureOf(TreasureChestType type, string part) => $"chest_{part}{(int)type + 1}";

    protected override void OnCreate()
    {
        treasureChestPopUp = AddWindow("treasureChestPopUp", new TreasureChestPopUp());
        treasureChestAnimView = AddWindow("treasureChestAnimView", new TreasureChestAnimView());
        pathList.Bind = ShowPathEntry;
        pathList.Count = path.Length;
        pathList.OnTap(i => treasureChestPopUp.Show(ChestStage.BigChests[path[i].Stage]), "big");
        cardSlots.Bind = ShowSlot;
        openSmallTreasureChestBtn.OnTapAsync(OpenChest);
        openBigTreasureChestBtn.OnTapAsync(OpenChest);
    }

    protected override void OnShow()
    {
        UpdateUI();
        // If the path is wider than the window, scroll to the player's position.
        pathList.Offset = pathList.Step.X * Array.IndexOf(path, (TreasureChest.CurrentStage.Stage, 0));
    }

    protected override void OnDataChanged() => UpdateUI();

    void UpdateUI()
    {
        var current = TreasureChest.CurrentStage;
        keyTxt.Text = Numbers.Format(current.Keys);
        pathList.Refresh();

        int count = current.IsFull ? 1 : Math.Max(1, current.Openable);
        nextChest = TreasureChestInfo.Of(current.NextChest, count);
        iconImg.Look = PictureOf(current.NextChest, isLarge: true);
        chestNameTxt.Text = MenuManager.Localization(nextChest.name) + (count > 1 ? $" x{count}" : "");
        cashCountTxt.Text = $"{nextChest.cashRange[0]}-{nextChest.cashRange[1]}";
        cardSlots.Count = nextChest.cardCounts.Count(static count => count > 0);
        cardSlots.Refresh();

        slider.Fill = Math.Min(1, (float)current.Keys / ChestStage.KeysPerChest);
        keyProgressBarValueTxt.Text = $"{current.Keys}/{ChestStage.KeysPerChest}";
        keyProgressBar.Visible = !current.IsFull;
        openSmallTreasureChestBtn.Visible = !current.IsFull;
        openBigTreasureChestBtn.Visible = current.IsFull;
        // The grey button isn't disabled: a tap on it shows that keys are missing.
        App.Screens.ApplyLook(openSmallTreasureChestBtn, current.Openable > 0 ? "btn_gold" : "btn_disabled");
        smallTreasureTxt.Visible = current.Openable > 0;
        smallTreasureTxt.Find<Widget>("greenDotCountTxt").Text = Numbers.FormatForDot(current.Openable);
    }

    void ShowPathEntry(Node row, int i)
    {
        var current = TreasureChest.CurrentStage;
        var (stage, step) = path[i];
        var type = ChestStage.BigChests[stage];
        int smallChestCount = TreasureChestInfo.Of(type).SmallChestsNeeded, opened = 0;
        if (stage < current.Stage) opened = smallChestCount;
        else if (stage == current.Stage) opened = current.Opened;
        bool isBig = step == smallChestCount, isOpened = stage < current.Stage || step < opened;
        row.Find("walked").Visible = isOpened;
        row.Find("small").Visible = !isBig;
        row.Find("big").Visible = isBig;
        row.Find("progressTxt").Visible = isBig;
        var small = row.Find<Widget>("small");
        small.Look = isOpened ? "node_on" : "node_off";
        smallChests[small] = i;
        row.Find<Widget>("big").Look = isOpened ? "chest_open" : PictureOf(type);
        row.Find<Widget>("progressTxt").Text = $"{opened}/{smallChestCount}";
    }

    void ShowSlot(Node row, int i)
    {
        var quality = (InheritQuality)(i + 1);
        row.Find<Widget>("cell").Look = RewardRow.GetBackgroundLook(quality);
        row.Find<Widget>("icon").Look = InheritItem.GetImageLook(HeirloomSets.GetHeirlooms(quality).First());
        row.Find<Widget>("cardCountTxt").Text = "x" + Numbers.Format(nextChest.cardCounts[i]);
    }

    /// <summary>
    /// Animates the chests that can be opened. Small chests pulse one after the other.
    /// </summary>
    protected override void OnUpdate(float secondsPassed)
    {
        animationTime += secondsPassed;
        var current = TreasureChest.CurrentStage;
        foreach (var (small, i) in smallChests)
        {
            int pulseIndex = path[i].Step - current.Opened;
            bool canBeOpened = path[i].Stage == current.Stage && pulseIndex >= 0 && pulseIndex < current.Openable;
            float pulse = 0;
            if (canBeOpened)
                pulse = Pulse(animationTime - pulseIndex * PulseTime, current.Openable * PulseTime + 1);
            small.Scale = 1 + PulseSize * pulse;
        }
        iconImg.Scale = current.IsFull ? 1 + .04f * Pulse(animationTime, 1.2f) : 1;
    }

    static float Pulse(float time, float interval) =>
        time < 0 ? 0 : MathF.Sin(Math.Min(time % interval / PulseTime, 1) * MathF.PI);

    async Task OpenChest()
    {
        if (TreasureChest.CurrentStage is { Openable: 0, IsFull: false })
        {
            ShowToast("钥匙不足");
            return;
        }
        App.Tweens.Run(iconImg, .4f, t => iconImg.Rotation = t < 1 ? 7 * MathF.Sin(t * 6 * MathF.PI) : 0,
            Screen.Motion.Ease.Linear);
        var chest = TreasureChest.CurrentStage.NextChest;
        var (outcome, rewards) = await TreasureChest.Open();
        if (IsDestroyed) return;
        UpdateUI();
        foreach (var reward in rewards ?? []) RewardFlight.DelayBalance(Scene, reward);
        if (rewards == null) ShowToast(outcome.GetFailureText(FailureTexts.Chest));
        else treasureChestAnimView.Show(chest, rewards, () => GetOrCreate<ClaimRewardsView>(Scene).Show(rewards));
    }
}

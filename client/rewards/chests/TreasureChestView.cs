using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>The next chest, and above it the path to all big ones. The gold button opens every chest that the player has keys for.</summary>
public sealed class TreasureChestView()
    : Panel("chests", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float PulseTime = .3f, PulseSize = .25f;

    [Id] readonly Widget keyTxt = null!, iconImg = null!, slider = null!,
        keyProgressBarValueTxt = null!, chestNameTxt = null!, cashCountTxt = null!,
        openSmallTreasureChestBtn = null!, openBigTreasureChestBtn = null!;
    [Id] readonly Node keyProgressBar = null!, smallTreasureTxt = null!;
    [Id] readonly ScrollList way = null!, cardSlots = null!;

    /// <summary>All chests on the path. The big chest of a stage comes after its small ones.</summary>
    static readonly (int Stage, int Step)[] places = [.. ChestStage.Way.SelectMany(
        static (big, stage) => Enumerable.Range(0, TreasureChestInfo.Of(big).After + 1).Select(step => (stage, step)))];

    /// <summary>The visible small chests, each with its index on the path.</summary>
    readonly Dictionary<Node, int> steps = [];

    TreasureChestPopUp treasureChestPopUp = null!;
    TreasureChestAnimView treasureChestAnimView = null!;
    TreasureChestInfo offered = null!;
    float time;

    /// <summary>
    /// Fills a button that leads here from other screens: the progress towards the next big chest, and the number of chests that can be opened.
    /// </summary>
    public static void ShowOn(Widget button)
    {
        var now = TreasureChest.Now;
        button.Find<Widget>("chestIcon").Look = PictureOf(now.Big);
        button.Find<Widget>("chestProgress").Text = $"{MenuManager.Localization(TreasureChestInfo.Of(now.Big).name)} {now.Opened}/{now.Need}";
        int chests = TreasureChest.Waiting;
        (button.Find("greenDot").Visible, button.Find<Widget>("greenDotCountTxt").Text) = (chests > 0, Numbers.OnDot(chests));
    }

    public static string PictureOf(TreasureChestType type, bool isLarge = false) => PictureOf(type, isLarge ? "big_" : "");

    /// <param name="part">prefix of the image, such as "lid_" or "base_"</param>
    public static string PictureOf(TreasureChestType type, string part) => $"chest_{part}{(int)type + 1}";

    protected override void OnCreate()
    {
        treasureChestPopUp = Inside("treasureChestPopUp", new TreasureChestPopUp());
        treasureChestAnimView = Inside("treasureChestAnimView", new TreasureChestAnimView());
        (way.Bind, way.Count) = (ShowPlace, places.Length);
        way.OnTap(i => treasureChestPopUp.Show(ChestStage.Way[places[i].Stage]), "big");
        cardSlots.Bind = ShowSlot;
        openSmallTreasureChestBtn.OnTap(OpenChest);
        openBigTreasureChestBtn.OnTap(OpenChest);
    }

    protected override void OnShow()
    {
        UpdateUI();
        way.Offset = way.Step.X * Array.IndexOf(places, (TreasureChest.Now.Stage, 0));  // scrolls to the player's position if the path is wider than the window
    }

    protected override void OnNews() => UpdateUI();

    void UpdateUI()
    {
        var now = TreasureChest.Now;
        keyTxt.Text = Numbers.Of(now.Keys);
        way.Refresh();

        offered = TreasureChestInfo.Of(now.Next);
        (iconImg.Look, chestNameTxt.Text, cashCountTxt.Text) =
            (PictureOf(now.Next, isLarge: true), MenuManager.Localization(offered.name), $"{offered.cashRange[0]}-{offered.cashRange[1]}");
        cardSlots.Count = offered.cardCounts.Count(static count => count > 0);
        cardSlots.Refresh();

        (slider.Fill, keyProgressBarValueTxt.Text) =
            (Math.Min(1, (float)now.Keys / ChestStage.KeysOfChest), $"{now.Keys}/{ChestStage.KeysOfChest}");
        (keyProgressBar.Visible, openSmallTreasureChestBtn.Visible, openBigTreasureChestBtn.Visible) = (!now.IsFull, !now.IsFull, now.IsFull);
        App.Screens.Dress(openSmallTreasureChestBtn, now.Openable > 0 ? "btn_gold" : "btn_disabled");  // a grey button still says what is missing
        (smallTreasureTxt.Visible, smallTreasureTxt.Find<Widget>("greenDotCountTxt").Text) = (now.Openable > 0, Numbers.OnDot(now.Openable));
    }

    void ShowPlace(Node row, int i)
    {
        var (now, (stage, step)) = (TreasureChest.Now, places[i]);
        var (type, need) = (ChestStage.Way[stage], TreasureChestInfo.Of(ChestStage.Way[stage]).After);
        int opened = stage < now.Stage ? need : stage == now.Stage ? now.Opened : 0;
        bool isBig = step == need, isBehind = stage < now.Stage || step < opened;
        (row.Find("walked").Visible, row.Find("small").Visible, row.Find("big").Visible, row.Find("progressTxt").Visible) = (isBehind, !isBig, isBig, isBig);
        var small = row.Find<Widget>("small");
        (small.Look, steps[small]) = (isBehind ? "node_on" : "node_off", i);
        row.Find<Widget>("big").Look = isBehind ? "chest_open" : PictureOf(type);
        row.Find<Widget>("progressTxt").Text = $"{opened}/{need}";
    }

    void ShowSlot(Node row, int i)
    {
        var quality = (InheritQuality)(i + 1);
        row.Find<Widget>("cell").Look = RewardRow.CellOf(quality);
        row.Find<Widget>("icon").Look = InheritItem.Picture(GearPage.PiecesOf(quality).First());
        row.Find<Widget>("cardCountTxt").Text = "x" + Numbers.Of(offered.cardCounts[i]);
    }

    /// <summary>Lets the small chests that the player has keys for pulse one after the other, or the big chest if it can be opened.</summary>
    protected override void OnUpdate(float passed)
    {
        time += passed;
        var now = TreasureChest.Now;
        foreach (var (small, i) in steps)
            small.Scale = places[i].Stage == now.Stage && places[i].Step - now.Opened is >= 0 and var next && next < now.Openable
                ? 1 + PulseSize * Pulse(time - next * PulseTime, now.Openable * PulseTime + 1) : 1;
        iconImg.Scale = now.IsFull ? 1 + .04f * Pulse(time, 1.2f) : 1;
    }

    static float Pulse(float time, float every) => time < 0 ? 0 : MathF.Sin(Math.Min(time % every / PulseTime, 1) * MathF.PI);

    async Task OpenChest()
    {
        if (TreasureChest.Now is { Openable: 0, IsFull: false })
        {
            Say("钥匙不足");
            return;
        }
        App.Tweens.Run(iconImg, .4f, t => iconImg.Turn = t < 1 ? 7 * MathF.Sin(t * 6 * MathF.PI) : 0, Screen.Motion.Ease.Linear);
        var chest = TreasureChest.Now.Next;
        var (outcome, got) = await TreasureChest.Open();
        if (IsDestroyed) return;
        UpdateUI();
        foreach (var reward in got ?? []) Flight.Hold(Scene, reward);
        if (got == null) Say(outcome.Why(Wanted.Chest));
        else treasureChestAnimView.Show(chest, got, () => Of<ClaimRewardsView>(Scene).Show(got));
    }
}

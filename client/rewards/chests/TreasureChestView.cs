using Velmora.Client.Heroes;
using Velmora.Sim;

namespace Velmora.Client.Rewards;

/// <summary>One chest to open, and above it the way to the big ones. The gold button opens all that can be opened.</summary>
public sealed class TreasureChestView()
    : Panel("chests", opens: static sounds => sounds.PlayCommonButtonClick(), closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float Beat = .3f, Swell = .25f;

    [Id] readonly Widget keyTxt = null!, chestFill = null!, iconImg = null!, slider = null!,
        keyProgressBarValueTxt = null!, chestNameTxt = null!, cashCountTxt = null!,
        openSmallTreasureChestBtn = null!, openBigTreasureChestBtn = null!;
    [Id] readonly Widget[] chestNodes = null!, progressBarValueTxts = null!;
    [Id] readonly Node keyProgressBar = null!, smallTreasureTxt = null!;
    [Id] readonly Rows cardSlots = null!;

    TreasureChestPopUp treasureChestPopUp = null!;
    TreasureChestAnimView treasureChestAnimView = null!;
    TreasureChestInfo offered = null!;
    int walked;
    float time;

    static UserManager Player => UserManager.Instance;
    static int Stage => Math.Clamp(Player.Gear.chestIndex, 0, ChestStage.Counts.Length - 1);

    /// <summary>The way here, from other screens: the next big chest, and how many small ones the keys are enough for.</summary>
    public static void ShowOn(Widget button)
    {
        var big = TreasureChest.BigOf(Stage);
        (button.Text, button.Find<Widget>("chestIcon").Look) = (MenuManager.Localization(TreasureChestInfo.Of(big).name), PictureOf(big));
        button.Find<Widget>("chestProgress").Text = $"{Player.Gear.openChestCount}/{TreasureChest.Need}";
        int chests = Player.Gear.keyCount / ChestStage.KeysOfChest;
        (button.Find("greenDot").Visible, button.Find<Widget>("greenDotCountTxt").Text) = (chests > 0, Numbers.OnDot(chests));
    }

    public static string PictureOf(TreasureChestType type, bool isLarge = false) => $"chest_{(isLarge ? "big_" : "")}{(int)type + 1}";

    protected override void OnCreate()
    {
        treasureChestPopUp = Inside("treasureChestPopUp", new TreasureChestPopUp());
        treasureChestAnimView = Inside("treasureChestAnimView", new TreasureChestAnimView());
        for (int i = 0; i < ChestStage.Counts.Length; i++)
        {
            var big = TreasureChest.BigOf(i);
            Widgets.Find<Widget>($"stage{i}").Clicked += () => treasureChestPopUp.Show(big);
        }
        cardSlots.Bind = ShowSlot;
        openSmallTreasureChestBtn.OnTap(OpenChest);
        openBigTreasureChestBtn.OnTap(OpenChest);
    }

    protected override void OnShow() => UpdateUI();

    protected override void OnNews() => UpdateUI();

    void UpdateUI()
    {
        int opened = Player.Gear.openChestCount, openable = TreasureChest.Openable;
        bool isFull = TreasureChest.IsStageFull;
        keyTxt.Text = Numbers.Of(Player.Gear.keyCount);
        ShowTrack(opened);

        var type = isFull ? TreasureChest.BigOf(Stage) : TreasureChestType.Common;
        offered = TreasureChestInfo.Of(type);
        (iconImg.Look, chestNameTxt.Text, cashCountTxt.Text) =
            (PictureOf(type, isLarge: true), MenuManager.Localization(offered.name), $"{offered.cashRange[0]}-{offered.cashRange[1]}");
        cardSlots.Count = offered.cardCounts.Count(static count => count > 0);
        cardSlots.Refresh();

        (slider.Fill, keyProgressBarValueTxt.Text) =
            (Math.Min(1, (float)Player.Gear.keyCount / ChestStage.KeysOfChest), $"{Player.Gear.keyCount}/{ChestStage.KeysOfChest}");
        (keyProgressBar.Visible, openSmallTreasureChestBtn.Visible, openBigTreasureChestBtn.Visible) = (!isFull, !isFull, isFull);
        App.Screens.Dress(openSmallTreasureChestBtn, openable > 0 ? "btn_gold" : "btn_disabled");          // grey, it still says what is missing
        (smallTreasureTxt.Visible, smallTreasureTxt.Find<Widget>("greenDotCountTxt").Text) = (openable > 0, Numbers.OnDot(openable));
    }

    void ShowTrack(int opened)
    {
        walked = opened + ChestStage.Counts[..Stage].Sum();
        for (int i = 0; i < chestNodes.Length; i++) chestNodes[i].Look = i < walked ? "node_on" : "node_off";
        var last = walked > 0 ? chestNodes[walked - 1] : null;
        chestFill.Fill = last == null ? 0 : (last.At.X - chestFill.At.X + chestFill.Size.X / 2) / chestFill.Size.X;
        for (int stage = 0; stage < ChestStage.Counts.Length; stage++)
        {
            int need = ChestStage.Counts[stage];
            progressBarValueTxts[stage].Text = $"{(stage < Stage ? need : stage == Stage ? opened : 0)}/{need}";
            Widgets.Find<Widget>($"stage{stage}").Look = stage < Stage ? "chest_open" : PictureOf(TreasureChest.BigOf(stage));
        }
    }

    void ShowSlot(Node row, int i)
    {
        var quality = (InheritQuality)(i + 1);
        row.Find<Widget>("cell").Look = RewardRow.CellOf(quality);
        row.Find<Widget>("icon").Look = InheritItem.Picture(GearPage.PiecesOf(quality).First());
        row.Find<Widget>("cardCountTxt").Text = "x" + Numbers.Of(offered.cardCounts[i]);
    }

    /// <summary>The steps that the keys are enough for swell one after the other, and so does a big chest that waits.</summary>
    protected override void OnUpdate(float passed)
    {
        time += passed;
        int openable = TreasureChest.Openable;
        for (int i = 0; i < chestNodes.Length; i++)
            chestNodes[i].Scale = i < walked || i >= walked + openable ? 1 : 1 + Swell * Pulse(time - (i - walked) * Beat, openable * Beat + 1);
        iconImg.Scale = TreasureChest.IsStageFull ? 1 + .04f * Pulse(time, 1.2f) : 1;
    }

    static float Pulse(float time, float every) => time < 0 ? 0 : MathF.Sin(Math.Min(time % every / Beat, 1) * MathF.PI);

    async Task OpenChest()
    {
        if (TreasureChest.Openable == 0 && !TreasureChest.IsStageFull)
        {
            Say("钥匙不足");
            return;
        }
        GUISoundManager.Instance?.PlayOpenChestSound();
        App.Tweens.Run(iconImg, .4f, t => iconImg.Turn = t < 1 ? 7 * MathF.Sin(t * 6 * MathF.PI) : 0, Screen.Motion.Ease.Linear);
        var (payment, got) = await TreasureChest.Open();
        if (IsDestroyed) return;
        UpdateUI();
        if (got == null) Say(payment.Why("领取失败"));
        else treasureChestAnimView.Show(got, () => Of<ClaimRewardsView>(Scene).Show(got));
    }
}

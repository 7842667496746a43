using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Shows the rewards that a player has received. Afterwards, new heroes and skins are presented one by one.
/// <code>Panel.GetOrCreate&lt;ClaimRewardsView&gt;(Scene).Show(RewardInfo.Coins(300),
/// RewardInfo.Experience(100));</code>
/// The panel only displays rewards that the player already owns. A hero chest is the exception, see
/// <see cref="ChestChooseView"/>.
/// </summary>
public sealed class ClaimRewardsView()
    : Panel("rewards", "ClaimRewardsView", opens: static sounds => sounds.PlayReceivingRewardSound(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float LightDegreesPerSecond = 6, Gap = 20, TwoLineZoom = .85f;
    const int MaxPerLine = 6;

    /// <summary>
    /// Seconds for which presses are ignored after a page has opened. They are probably the second half of a double tap
    /// on the previous page.
    /// </summary>
    const float MinViewTime = .5f;

    [Id] readonly Widget light = null!, confirm = null!;
    [Id] readonly ScrollList items = null!;
    [Id("ClaimRewardsView")] readonly Node list = null!;

    readonly Queue<Action> pendingPages = [];
    ChestChooseView chestChooseView = null!;
    NewHeroOrSkinView newHeroOrSkinView = null!;
    IReadOnlyList<RewardInfo> shownRewards = [];
    Vector2 itemStep, listSize;
    float secondsShown;
    int animatedCount;

    protected override void OnCreate()
    {
        itemStep = items.Step;
        listSize = items.Size;
        chestChooseView = AddWindow("ChestChooseView", new ChestChooseView());
        newHeroOrSkinView = AddWindow("NewHeroOrSkinView", new NewHeroOrSkinView());
        newHeroOrSkinView.CloseRequested = ShowNext;
        items.Bind = Bind;
        confirm.Clicked += ShowNext;
    }

    public void Show(params IReadOnlyList<RewardInfo> rewards) => Show(rewards, null);

    /// <param name="saveChoice">
    /// for a hero chest among the rewards: saves the player's choice, and returns whether that succeeded
    /// </param>
    public void Show(IReadOnlyList<RewardInfo> rewards, Func<string, Task<bool>>? saveChoice)
    {
        shownRewards = rewards;
        animatedCount = 0;
        secondsShown = 0;
        pendingPages.Clear();
        foreach (var reward in rewards) RewardFlight.DelayBalance(Scene, reward);
        foreach (var heroOrSkin in rewards.OfType<RewardHeroInfo>()) pendingPages.Enqueue(() => Celebrate(heroOrSkin));
        if (saveChoice != null) pendingPages.Enqueue(() => chestChooseView.Show(saveChoice, OnChosen));
        ArrangeItems();
        ShowOnly(list);
        Open();
    }

    /// <summary>Shows a new hero or skin without a list of rewards before it.</summary>
    public void ShowNew(RewardHeroInfo heroOrSkin)
    {
        pendingPages.Clear();
        ShowOnly(null);
        Open();
        Celebrate(heroOrSkin);
    }

    void Celebrate(RewardHeroInfo heroOrSkin)
    {
        secondsShown = 0;
        newHeroOrSkinView.Show(heroOrSkin);
    }

    protected override void OnDataChanged() => items.Refresh();

    /// <summary>Shows up to six rewards in one line, more in two.</summary>
    void ArrangeItems()
    {
        bool isSingleLine = shownRewards.Count <= MaxPerLine;
        int columns = isSingleLine ? shownRewards.Count : (shownRewards.Count + 1) / 2;
        items.Columns = columns;
        items.Count = shownRewards.Count;
        items.Offset = 0;
        (items.Step, items.Zoom) = isSingleLine ? (itemStep, 1) : (itemStep with { Y = listSize.Y }, TwoLineZoom);
        items.Size = new(columns * itemStep.X - Gap, isSingleLine ? listSize.Y : listSize.Y * 2);
        items.Refresh();
    }

    void Bind(Node row, int i)
    {
        RewardRow.Show(row, shownRewards[i]);
        if (i < animatedCount) return;
        animatedCount = i + 1;
        foreach (string part in (string[])["cell", "iconImg", "inheritObj"])
        {
            var piece = row.Find(part);
            piece.Scale = 0;
            App.Tweens.Run(piece, .3f, t => piece.Scale = t, Ease.OutBack, delay: .1f + .07f * i);
        }
    }

    void ShowNext()
    {
        if (secondsShown < MinViewTime) return;
        SendRewards();
        ShowOnly(null);
        if (pendingPages.TryDequeue(out var showPage)) showPage();
        else Close();
    }

    void OnChosen(RewardInfo? choice)
    {
        if (choice is RewardHeroInfo hero) Celebrate(hero);
        else Close();
    }

    void ShowOnly(Node? page)
    {
        list.Visible = page == list;
        chestChooseView.Widgets.Visible = newHeroOrSkinView.Widgets.Visible = false;
    }

    /// <summary>Lets the rewards in the list fly to the player's balances.</summary>
    void SendRewards()
    {
        if (IsOpen && list.Visible)
            for (int i = 0; i < shownRewards.Count; i++)
                RewardFlight.LetFly(Scene, shownRewards[i], items.GetEntryCentre(i));
    }

    public override void Close()
    {
        SendRewards();
        pendingPages.Clear();
        base.Close();
    }

    protected override void OnUpdate(float time)
    {
        secondsShown += time;
        light.Rotation = (light.Rotation + time * LightDegreesPerSecond) % 360;
    }
}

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
    IReadOnlyList<RewardInfo> infos = [];
    Vector2 step, size;
    float secondsShown;
    int animatedCount;

    protected override void OnCreate()
    {
        (step, size) = (items.Step, items.Size);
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
        infos = rewards;
        animatedCount = 0;
        secondsShown = 0;
        pendingPages.Clear();
        foreach (var reward in rewards) RewardFlight.DelayBalance(Scene, reward);
        foreach (var look in rewards.OfType<RewardHeroInfo>()) pendingPages.Enqueue(() => Celebrate(look));
        if (saveChoice != null) pendingPages.Enqueue(() => chestChooseView.Show(saveChoice, OnChosen));
        ArrangeItems();
        SwitchTo(list);
        Open();
    }

    /// <summary>Shows a new hero or skin without a list of rewards before it.</summary>
    public void ShowNew(RewardHeroInfo look)
    {
        pendingPages.Clear();
        SwitchTo(null);
        Open();
        Celebrate(look);
    }

    void Celebrate(RewardHeroInfo look)
    {
        secondsShown = 0;
        newHeroOrSkinView.Show(look);
    }

    protected override void OnDataChanged() => items.Refresh();

    /// <summary>Shows up to six rewards in one line, more in two.</summary>
    void ArrangeItems()
    {
        bool isSingleLine = infos.Count <= MaxPerLine;
        int columns = isSingleLine ? infos.Count : (infos.Count + 1) / 2;
        items.Columns = columns;
        items.Count = infos.Count;
        items.Offset = 0;
        (items.Step, items.Zoom) = isSingleLine ? (step, 1) : (step with { Y = size.Y }, TwoLineZoom);
        items.Size = new(columns * step.X - Gap, isSingleLine ? size.Y : size.Y * 2);
        items.Refresh();
    }

    void Bind(Node row, int i)
    {
        RewardRow.Show(row, infos[i]);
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
        SwitchTo(null);
        if (pendingPages.TryDequeue(out var showPage)) showPage();
        else Close();
    }

    void OnChosen(RewardInfo? choice)
    {
        if (choice is RewardHeroInfo hero) Celebrate(hero);
        else Close();
    }

    void SwitchTo(Node? page)
    {
        list.Visible = page == list;
        chestChooseView.Widgets.Visible = newHeroOrSkinView.Widgets.Visible = false;
    }

    /// <summary>Lets the rewards in the list fly to the player's balances.</summary>
    void SendRewards()
    {
        if (IsOpen && list.Visible)
            for (int i = 0; i < infos.Count; i++) RewardFlight.Send(Scene, infos[i], items.GetEntryCentre(i));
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

using Velmora.Screen.Motion;

namespace Velmora.Client.Rewards;

/// <summary>
/// Shows the rewards that a player has received. Heroes and skins get a stage of their own afterwards.
/// <code>Panel.GetOrCreate&lt;ClaimRewardsView&gt;(Scene).Show(RewardInfo.Coins(300),
/// RewardInfo.Experience(100));</code>
/// The panel only displays rewards that the player already owns. A hero chest is the exception, see
/// <see cref="ChestChooseView"/>.
/// </summary>
public sealed class ClaimRewardsView()
    : Panel("rewards", "ClaimRewardsView", opens: static sounds => sounds.PlayReceivingRewardSound(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    const float Turning = 6, Gap = 20, Smaller = .85f;
    const int MaxPerLine = 6;

    /// <summary>
    /// Seconds before a press counts. An earlier press is probably the second half of a double tap on the previous
    /// button.
    /// </summary>
    const float MinViewTime = .5f;

    [Id] readonly Widget light = null!, confirm = null!;
    [Id] readonly ScrollList items = null!;
    [Id("ClaimRewardsView")] readonly Node list = null!;

    readonly Queue<Action> next = [];
    ChestChooseView chestChooseView = null!;
    NewHeroOrSkinView newHeroOrSkinView = null!;
    IReadOnlyList<RewardInfo> infos = [];
    Vector2 step, size;
    float seen;
    int shown;

    protected override void OnCreate()
    {
        (step, size) = (items.Step, items.Size);
        chestChooseView = AddWindow("ChestChooseView", new ChestChooseView());
        newHeroOrSkinView = AddWindow("NewHeroOrSkinView", new NewHeroOrSkinView());
        newHeroOrSkinView.Left = ShowNext;
        items.Bind = Bind;
        confirm.Clicked += ShowNext;
    }

    public void Show(params IReadOnlyList<RewardInfo> rewards) => Show(rewards, null);

    /// <param name="chooses">
    /// for a hero chest among the rewards: saves the player's choice, and returns whether that succeeded
    /// </param>
    public void Show(IReadOnlyList<RewardInfo> rewards, Func<string, Task<bool>>? chooses)
    {
        infos = rewards;
        shown = 0;
        seen = 0;
        next.Clear();
        foreach (var reward in rewards) RewardFlight.DelayBalance(Scene, reward);
        foreach (var look in rewards.OfType<RewardHeroInfo>()) next.Enqueue(() => Celebrate(look));
        if (chooses != null) next.Enqueue(() => chestChooseView.Show(chooses, Chosen));
        Lay();
        SwitchTo(list);
        Open();
    }

    /// <summary>Shows a new hero or skin without a list of rewards before it.</summary>
    public void ShowNew(RewardHeroInfo look)
    {
        next.Clear();
        SwitchTo(null);
        Open();
        Celebrate(look);
    }

    void Celebrate(RewardHeroInfo look)
    {
        seen = 0;
        newHeroOrSkinView.Show(look);
    }

    protected override void OnDataChanged() => items.Refresh();

    /// <summary>Shows up to six rewards in one line, more in two.</summary>
    void Lay()
    {
        bool isOne = infos.Count <= MaxPerLine;
        int across = isOne ? infos.Count : (infos.Count + 1) / 2;
        items.Columns = across;
        items.Count = infos.Count;
        items.Offset = 0;
        (items.Step, items.Zoom) = isOne ? (step, 1) : (step with { Y = size.Y }, Smaller);
        items.Size = new(across * step.X - Gap, isOne ? size.Y : size.Y * 2);
        items.Refresh();
    }

    void Bind(Node row, int i)
    {
        RewardRow.Show(row, infos[i]);
        if (i < shown) return;
        shown = i + 1;
        foreach (string part in (string[])["cell", "iconImg", "inheritObj"])
        {
            var piece = row.Find(part);
            piece.Scale = 0;
            App.Tweens.Run(piece, .3f, t => piece.Scale = t, Ease.OutBack, wait: .1f + .07f * i);
        }
    }

    void ShowNext()
    {
        if (seen < MinViewTime) return;
        Send();
        SwitchTo(null);
        if (next.TryDequeue(out var step)) step();
        else Close();
    }

    void Chosen(RewardInfo? choice)
    {
        if (choice is RewardHeroInfo hero) Celebrate(hero);
        else Close();
    }

    void SwitchTo(Node? face)
    {
        list.Visible = face == list;
        chestChooseView.Widgets.Visible = newHeroOrSkinView.Widgets.Visible = false;
    }

    void Send()
    {
        if (IsOpen && list.Visible)
            for (int i = 0; i < infos.Count; i++) RewardFlight.Send(Scene, infos[i], items.GetEntryCentre(i));
    }

    public override void Close()
    {
        Send();
        next.Clear();
        base.Close();
    }

    protected override void OnUpdate(float time)
    {
        seen += time;
        light.Rotation = (light.Rotation + time * Turning) % 360;
    }
}

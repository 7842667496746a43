using Velmora.Client.Match;
using Velmora.Client.Ranks;

namespace Velmora.Client.Gallery;

/// <summary>
/// Shows all ways in which a ranked match can change a rank, one after the other: <c>--gallery ranks</c>.
/// </summary>
sealed class RankShowScene : Scene
{
    /// <summary>
    /// The examples: a star won, a rank won, a star lost, a rank lost, a star that points have saved, a victory at the
    /// highest rank, and a defeat that costs nothing. Each rank is level, stars, points, wins in a row and highest
    /// level.
    /// </summary>
    static readonly (Rank Before, bool IsWin, int Points)[] matches =
    [
        (new(11, 2, 64, 1, 11), true, 21), (new(14, 4, 64, 1, 14), true, 21),
        (new(15, 2, 10, 1, 15), false, 8), (new(7, 0, 10, 1, 9), false, 8),
        (new(12, 2, 100, 1, 12), false, 20), (new(25, 12, 250, 3, 25), true, 35), (Rank.Initial, false, 8),
    ];

    int nextMatch;

    protected override void OnCreate()
    {
        Root.Attach(new MenuManager());
        Root.Attach(new GUISoundManager());
        Show();
    }

    void Show()
    {
        var (rank, isWin, points) = matches[nextMatch % matches.Length];
        nextMatch++;
        var change = RankRules.AfterMatch(rank, Qualifying.TierOf(rank.Level)!, isWin, _ => points);
        QualifyingFinishView? view = null;
        view = Panel.AddTo(this, new QualifyingFinishView(change, () =>
        {
            view!.Widgets.Destroy();
            Show();
        }));
        view.Open();
    }
}

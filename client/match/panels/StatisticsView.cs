using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>The scoreboard, and the strip of six portraits at the top.</summary>
public sealed unsafe class StatisticsView : Component
{
    const int Side = 3;

    MiniHeroItem[] miniHeroItems = [];
    Node miniHeroUI = null!;

    protected override void OnCreate()
    {
        miniHeroUI = Node.Find("miniHeroUI");
        miniHeroItems = [.. Enumerable.Range(0, Side * 2).Select(i => new MiniHeroItem(Node.Find("miniHero" + i)))];
    }

    public void Init()
    {
        if (MatchSimulation.Verified == null) return;
        GameManager.InitHeroes();
        miniHeroUI.Visible = true;
    }

    public void SetTotalPrizePool() { }

    /// <summary>The own team on the left, the other on the right.</summary>
    public void SetMiniHeroItemInfo()
    {
        if (MatchSimulation.Verified is not { } frame) return;
        int team = GameManager.GetLocalEntityTeamID(), own = 0, other = Side;
        foreach (var entity in GameManager.Heroes)
        {
            var hero = CharacterProxy.Resolve(frame, entity);
            if (hero.CharacterData == null) continue;
            ref int next = ref hero.CharacterData->TeamID == team ? ref own : ref other;
            if (next < Side || next >= Side && next < Side * 2 && hero.CharacterData->TeamID != team) miniHeroItems[next++].SetInfo(frame, hero, team);
        }
    }
}

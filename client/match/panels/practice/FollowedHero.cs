/*
 * Keeps the spectator's choice of hero in the shared ForOfWar instance and mirrors it in a small
 * panel. OnChangePlayer writes the next hero there and sends an event; OnUpdate polls the same
 * field and redraws portrait and name when it differs from shownHero. CreateFollowPanel must run
 * before the first update that finds a hero, which uses followPanel.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Lets spectators follow one of the heroes, or look around freely.</summary>
public sealed partial class Setting
{
    Node followPanel = null!;
    EntityRef shownHero;

    void CreateFollowPanel()
    {
        followPanel = Node.Find("follow");
        followPanel.Visible = false;                                 // until there is a hero to follow
        followPanel.Find<Widget>("changePlayer").Clicked += OnChangePlayer;
        var screenView = new Toggle(followPanel.Find<Widget>("screenView"), followPanel.Find<Widget>("isScreenView"));
        screenView.Changed += _ => ChangeScreenViewToggle();
    }

    protected override void OnUpdate(float time)
    {
        if (!MatchSimulation.IsWatching) return;
        if (ForOfWar.Instance?.replayLocalHero is not { } hero || hero == shownHero) return;
        // Returning before shownHero is set makes the next update try again, until the verified
        // frame has the hero's player data.
        if (MatchSimulation.Verified is not { } frame || !frame.Has<PlayerData>(hero)) return;
        shownHero = hero;
        followPanel.Visible = true;
        followPanel.Find<Widget>("followed").Look = "avatar/" + HeroLooks.GetDrawing(hero);
        followPanel.Find<Widget>("followedTxt").Text = GameManager.NameOf(frame, hero);
    }

    /// <summary>Switches between following a hero and looking around by dragging the map.</summary>
    public void ChangeScreenViewToggle()
    {
        settingInfo.isScreenView = !settingInfo.isScreenView;
        DispatchEvent(EventTypeName.SCREEN_VIEW, new BoolData(settingInfo.isScreenView));
    }

    /// <summary>Follows the next hero.</summary>
    public void OnChangePlayer()
    {
        if (!MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame) return;
        if (ForOfWar.Instance is not { } fog) return;
        var heroes = new List<EntityRef>();
        foreach (var entity in frame.With<CharacterData>())
            if (frame.Get<CharacterData>(entity).Type == UnitType.Hero) heroes.Add(entity);
        if (heroes.Count == 0) return;
        // With three heroes, index 2 gives 3 % 3 = 0 and wraps to the first. A hero who isn't in
        // the list has index -1, which also gives 0. The check above prevents a division by zero.
        var nextHero = heroes[(heroes.IndexOf(fog.replayLocalHero) + 1) % heroes.Count];
        fog.replayLocalHero = nextHero;
        fog.teamID = frame.Get<CharacterData>(nextHero).TeamID;
        DispatchEvent(EventTypeName.CHANGE_PLAYER);
    }
}

/*
 * Waits for EventGameEnded and then runs the ending in two stages. OnGameEnded clears the panels
 * away and sends the camera to a palace, then schedules Show for when the fall is over. Show
 * builds the victory or defeat screen, fills it with the team's figures and fades it in. The
 * button that leaves the match appears last, once the logo has finished growing.
 */
using Velmora.Client.Core;
using Velmora.Screen.Motion;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>The end of a match: the fallen palace, then who has won, and a button for another one.</summary>
public sealed class ResultUI(GameScene match) : Component
{
    const float Silence = .5f, FadeTime = .35f, LampTime = 40;
    static readonly Vector2 palace0 = new(-69, 5.7f), palace1 = new(39, 5.7f);

    protected override void OnCreate() => MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, e => OnGameEnded(e.VictoriousTeam));

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void OnGameEnded(int winner)
    {
        GameManager.Instance!.IsGameEnded = true;
        if (MatchSimulation.ModeType == MatchModeType.NoviceGuidance) CompleteLesson();
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.MUSIC_STOP), this);
        // The camera goes to the loser's palace, the one that falls: if team 0 wins, that is
        // palace1.
        TopDownCameraController.Instance!.MoveTowardsBasePos(winner == 0 ? palace1 : palace0);
        // The canvas itself stays: the herald stands on it.
        foreach (var panel in match.Root.Kids.Concat(match.Canvas.Kids))
            if (panel != match.World && panel != match.Canvas) panel.Visible = false;
        bool hasWon = winner == GameManager.GetLocalEntityTeamID();
        App.Calls.After(match.Root, AnimationSystem.FallTime(winner) + Silence, () => Show(hasWon));
    }

    void CompleteLesson()
    {
        // Records the lesson in three places: in memory, in the local preferences and through
        // TapDataStorage, whose result is dropped, so the ending doesn't wait for it.
        UserManager.Instance.isCompletedNoviceGuidanceGame = true;
        App.Preferences.SetInt(LoginManager.GuidanceDone, 1);
        _ = TapDataStorage.Instance.CompletedNoviceGuidance();
    }

    void Show(bool hasWon)
    {
        var screen = match.Root.Add(App.Screens.Build(hasWon ? "victory" : "defeat"));
        foreach (string gone in (string[])["world", "coinAndExpView"]) screen.Find(gone).Destroy();      // the world is there, and nothing is paid out
        // Only hidden, not destroyed; figures on the result screen take their place.
        for (int i = 0; i < EntityViews.Instance!.Count; i++)
            if (EntityViews.Instance[i] is var view && view.Has<KCC>()) view.Visible = false;
        PutHeroes(screen.Find("heroes"));
        // A full turn per LampTime: each call adds 9 degrees times the frame time.
        if (screen.Seek("rays") is Widget rays) App.Calls.Every(rays, .01f, () => rays.Turn += App.FrameTime * 360 / LampTime);
        var button = screen.Find<Widget>("backButton");
        button.Text = MenuManager.Localization("再来一局");
        button.Attach(new ButtonEffect { scaleFactor = .96f });
        button.Clicked += () => GameManager.Leave(App);
        // Hidden until the logo's tween ends, so the match can't be left with it before then.
        button.Visible = false;
        var logo = screen.Find(hasWon ? "WinLogo" : "DefeatLogo");
        App.Tweens.Run(screen, FadeTime, t => screen.Alpha = t);
        App.Tweens.Run(logo, FadeTime, t => logo.Scale = .6f + .4f * t, Ease.OutBack, then: () =>
        {
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, hasWon ? EventAnnounceParam.VICTORY : EventAnnounceParam.DEFEAT), this);
            button.Visible = true;
            App.Tweens.Run(button, .25f, t => button.Alpha = t);
        });
    }

    /// <summary>The own team, the local hero in the middle, with the feelings that the table has for them.</summary>
    void PutHeroes(Node places)
    {
        var own = GameManager.GetLocalPlayer();
        var team = GameManager.Heroes.Where(hero => hero != own && !GameManager.EnemyHeroes.Contains(hero)).Prepend(own).ToArray();
        // Places are numbered without gaps, as the loop ends at the first missing one. The own
        // hero is at index 0, so hero0 must be the middle place. With two heroes and three places,
        // hero2 is destroyed. The still's Look must contain a colon, since the part after it names
        // the clip to play.
        for (int i = 0; places.Seek("hero" + i) is Widget still; i++)
            if (i >= team.Length) still.Destroy();
            else Figure.InPlaceOf(still, App.Looks.Get("puppets/" + HeroLooks.FolderOf(team[i]))).Player.Play(still.Look.Split(':')[1], loops: true);
    }
}

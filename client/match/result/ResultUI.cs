using Velmora.Screen.Motion;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// The end of a match: the fall of the palace, the winner and the rewards, the results, and the way back to the menu.
/// Only shows the result. <see cref="MatchEnd"/> handles the rewards.
/// </summary>
public sealed class ResultUI(GameScene match) : Component
{
    /// <summary>
    /// Seconds from the end of the match until the title appears: after a victory, after a defeat, and in solo matches,
    /// where a tower falls instead of a palace.
    /// </summary>
    const float Won = 3.05f, Lost = 2.78f, TowerFalls = 1.5f;
    const float FadeTime = .35f;

    /// <summary>Seconds until the announcement is over and the singing cats can be heard.</summary>
    const float Fanfare = 3.4f;

    /// <summary>
    /// Opacity and times, in seconds, of the light that shows whether the player has won. It is weak at first, so that
    /// the fall of the palace stays visible. Then it becomes brighter, and the heroes appear one after the other.
    /// </summary>
    const float FirstLight = .22f, LightTime = 1.2f, DuskFrom = 1.1f, DuskTime = .9f, CatsFrom = .65f, NextCat = .12f,
        CatTime = .3f;
    static readonly Vector2 palace0 = new(-69, 5.7f), palace1 = new(39, 5.7f);

    MatchEnd? end;
    Node title = null!, light = null!;
    QualifyingFinishView? ranks;
    bool isShowFinishView, isLeaving, hasWon;

    /// <summary>The looks of the light after a victory, for a fallen palace on the right and on the left.</summary>
    const string Glory = "glory", GloryLeft = "glory_left";

    /// <summary>The colours that fade into the main menu, after a victory and after a defeat.</summary>
    const string Morning = "#FFE3B4", Night = "#20143E";

    protected override void OnCreate() =>
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, e => OnGameEnded(e.VictoriousTeam));

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void OnGameEnded(int winner)
    {
        GameManager.Instance!.IsGameEnded = true;
        bool isSolo = MatchSimulation.ModeType == MatchModeType.Solo;
        hasWon = winner == GameManager.GetLocalEntityTeamID();
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.MUSIC_STOP), this);
        // In solo matches, the last tower decides and no palace falls.
        if (!isSolo) TopDownCameraController.Instance!.MoveTowardsBasePos(winner == 0 ? palace1 : palace0);
        // The canvas stays, because it contains the announcements.
        foreach (var panel in match.Root.Children.Concat(match.Canvas.Children))
            if (panel != match.World && panel != match.Canvas) panel.Visible = false;
        title = App.Screens.Build(hasWon ? "victory" : "defeat");
        light = match.Root.Add(title.Find("dusk"));
        App.Tweens.Run(light, LightTime, t => light.Alpha = FirstLight * t);
        if (!isSolo) PalaceFall.Show(match.World, 1 - winner);
        float palaceFalls = hasWon ? Won : Lost;
        App.Scheduler.After(match.Root, isSolo ? TowerFalls : palaceFalls, Show);
        var scores = MatchScores.Of(MatchSimulation.Verified!, winner, GameManager.GetLocalPlayer());
        end = new(scores, MatchSimulation.IsWatching, App.Preferences, ServerMatch.IdOf(MatchSimulation.Session));
        // If settling the match fails, the player can still go on.
        ErrorReporter.RunGuarded(end, end.Settle);
    }

    // ---- who has won

    void Show()
    {
        match.Root.Add(title);
        title.Find("world").Destroy();                                      // only a sample for previews
        FogOfWarClient.Dismiss(static _ => true);
        var logo = title.Find(hasWon ? "WinLogo" : "DefeatLogo");
        if (IsPalaceLeft)
        {
            foreach (var beside in title.Find("heroes").Children.Append(logo).Append(title.FindOrNull("rays")))
                if (beside != null) beside.Position.X *= -1;
            if (light is Widget { Look: Glory } glory) glory.Look = GloryLeft;
        }
        ShowHeroes(title.Find("heroes"));
        title.FindOrNull("rays")?.Attach(new Turning());
        var prizes = new CoinAndExpView(title.Find<Widget>("coinAndExpView"), end!);
        var button = title.Find<Widget>("backButton");
        button.Clicked += ShowFinishView;
        button.Attach(new KeyShortcut());
        button.Visible = false;
        App.Scheduler.After(title, hasWon ? .8f : 1.2f,
            () => App.Sound.Play(hasWon ? "match/Victory" : "match/Defeat"));
        if (hasWon) App.Scheduler.After(title, Fanfare, () => title.Attach(new Ambience("match/Cheer")));
        App.Tweens.Run(title, FadeTime, t => title.Alpha = t);
        App.Tweens.Run(light, DuskTime, t => light.Alpha = FirstLight + (1 - FirstLight) * t, wait: DuskFrom);
        if (title.FindOrNull("rays") is { } rays)
        {
            float alpha = rays.Alpha;
            rays.Alpha = 0;
            App.Tweens.Run(rays, DuskTime, t => rays.Alpha = alpha * t, wait: DuskFrom);
        }
        App.Tweens.Run(logo, FadeTime, t => logo.Scale = .6f + .4f * t, Ease.OutBack, then: () =>
        {
            string result = hasWon ? EventAnnounceParam.VICTORY : EventAnnounceParam.DEFEAT;
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, result), this);
        });
        App.Scheduler.After(title, CatsFrom, () =>
        {
            button.Visible = true;
            App.Tweens.Run(button, .25f, t => button.Alpha = t);
            prizes.Show(App);
        });
    }

    /// <summary>
    /// Whether the fallen palace is on the left of the screen. Texts and heroes are placed beside it.
    /// </summary>
    bool IsPalaceLeft
    {
        get
        {
            for (int i = 0; i < EntityViews.Instance!.Count; i++)
            {
                if (EntityViews.Instance[i] is not CharacterEntityView { Type: UnitType.Base } palace) continue;
                if (palace.Has<CharacterData>() && palace.Get<CharacterData>().IsDead)
                    return match.World.ToCanvas(palace.Ground).X < match.World.LocalSize.X / 2;
            }
            return false;
        }
    }

    /// <summary>
    /// Shows the viewer's team, with the local hero in the middle. The table contains the clip for each place.
    /// </summary>
    void ShowHeroes(Node places)
    {
        var localHero = GameManager.GetLocalPlayer();
        var mates = GameManager.Heroes.Where(hero => hero != localHero && !GameManager.EnemyHeroes.Contains(hero));
        var team = mates.Prepend(localHero).ToArray();
        for (int i = 0; places.FindOrNull("hero" + i) is Widget still; i++)
        {
            if (i >= team.Length)
            {
                still.Destroy();
                continue;
            }
            string clip = still.Look.Split(':')[1];
            var figure = PuppetNode.Replace(still, App.PuppetFiles.Get("puppets/" + HeroLooks.FolderOf(team[i])));
            figure.ClipPlayer.Play(clip, loops: true);
        }
        ShowFaces(places);
        // The stage appears first, then the local hero, then its team mates.
        var comers = places.Children.OrderBy(static child => child.Name).ToArray();
        for (int i = 0; i < comers.Length; i++) App.Tweens.Enter(comers[i], CatTime, wait: CatsFrom + NextCat * i);
    }

    /// <summary>
    /// Moves a team mate in front of the local hero if the local hero hides more of the team mate's face than the other
    /// way round.
    /// </summary>
    internal static void ShowFaces(Node places)
    {
        if (places.FindOrNull("hero0") is not PuppetNode own) return;
        foreach (var friend in places.Children.OfType<PuppetNode>().ToArray())
            if (friend != own && Hidden(friend, own) > Hidden(own, friend)) friend.ToFront();
    }

    /// <summary>
    /// Returns the width of the part of a hero's face that another hero would hide in front of it, in canvas units.
    /// </summary>
    internal static float Hidden(PuppetNode cat, PuppetNode other) =>
        Cover(cat, "face").Intersect(Cover(other)) is { IsEmpty: false } hidden ? hidden.Width : 0;

    static Box Cover(PuppetNode cat, string parts = "")
    {
        var box = cat.ClipPlayer.Puppet.GetBounds(cat.ClipPlayer.Sequence, parts: parts);
        var scale = cat.Size.Y / PuppetNode.Tall;
        var feet = cat.Position + cat.Size * (new Vector2(.5f, 1) - cat.Pivot);
        return new(feet + box.Position * scale, box.Size * scale);
    }

    // ---- the results

    /// <summary>
    /// Shows the next page: the badge after ranked matches, the stakes after ladder matches that count, and then
    /// everybody's results.
    /// </summary>
    public void ShowFinishView()
    {
        bool isFirst = !isShowFinishView;
        isShowFinishView = true;
        if (isFirst) FadeTitle();
        if (isFirst && end!.Scores.Mode == MatchModeType.Qualifying && !end.IsWatching)
        {
            ranks = Panel.AddTo(match, new QualifyingFinishView(end.Rewards.Rank, ShowFinishView));
            ranks.Open();
            return;
        }
        ranks?.Close();
        var view = Panel.GetOrCreate<FinishView>(match);
        view.Leave = BackMainMenu;
        if (isFirst && end is { Scores.Mode: MatchModeType.LadderMatching, CountsForNobody: false })
            view.ShowStakes(end, ShowFinishView);
        else view.Show(end!);
    }

    /// <summary>
    /// Fades out the title while the next page appears. The title's button disappears at once, because a second tap
    /// would skip the next page.
    /// </summary>
    void FadeTitle()
    {
        title.Find("backButton").Visible = false;
        App.Tweens.Kill(light);
        App.Tweens.Run(title, FadeTime, t => title.Alpha = light.Alpha = 1 - t,
            then: () => title.Visible = light.Visible = false);
    }

    /// <summary>Returns to the main menu, or to the friends with whom the player came.</summary>
    public void BackMainMenu(bool isBackTeamRoom)
    {
        if (isLeaving) return;
        isLeaving = true;
        SceneTransition.FadeOver(match, hasWon ? Morning : Night, () =>
        {
            var plan = isBackTeamRoom
                ? end!.ReturnPlan ?? new(end.Scores.Mode, "", [], SearchesAgain: false) : null;
            GameManager.Leave(App, plan);
        });
    }
}

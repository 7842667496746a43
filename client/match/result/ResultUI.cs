using Velmora.Client.Lobby;
using Velmora.Screen.Motion;
using Velmora.Screen.Puppets;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// The end of a match: the fall of the palace, the winner and the rewards, the results, and the way back to the menu.
/// This class only shows the result. <see cref="MatchEnd"/> handles the rewards.
/// </summary>
public sealed class ResultUI(GameScene match) : Component
{
    /// <summary>
    /// Seconds from the end of the match until the title appears: after a victory, after a defeat, and in solo matches,
    /// where a tower falls instead of a palace.
    /// </summary>
    const float VictoryTitleDelay = 3.05f, DefeatTitleDelay = 2.78f, SoloTitleDelay = 1.5f;
    const float FadeTime = .35f;

    /// <summary>Seconds until the announcement is over and the singing cats can be heard.</summary>
    const float CheerDelay = 5.2f;

    /// <summary>
    /// Opacity and times, in seconds, of the light that shows whether the player has won. It is weak at first, so that
    /// the fall of the palace stays visible. Then it becomes brighter, and the heroes appear one after the other.
    /// </summary>
    const float WeakLightAlpha = .22f, LightTime = 1.2f, FullLightDelay = 1.1f, FullLightTime = .9f, HeroesDelay = .65f,
        NextHeroDelay = .12f, HeroEntranceTime = .3f;

    /// <summary>Where the camera looks when the palace of the first or second team falls.</summary>
    static readonly Vector2 palacePosition0 = new(-69, 5.7f), palacePosition1 = new(39, 5.7f);

    MatchEnd? end;
    Node title = null!, light = null!;
    QualifyingFinishView? rankPanel;
    bool isShowFinishView;                              // whether the player has left the title for the results
    bool isLeaving, hasWon;

    /// <summary>The looks of the light after a victory, for a fallen palace on the right and on the left.</summary>
    const string VictoryLight = "glory", VictoryLightLeft = "glory_left";

    /// <summary>The colours that fade into the main menu, after a victory and after a defeat.</summary>
    const string VictoryFadeColour = "#FFE3B4", DefeatFadeColour = "#20143E";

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
        if (!isSolo) TopDownCameraController.Instance!.MoveTowardsBasePos(winner == 0
            ? palacePosition1 : palacePosition0);
        match.HideControls();
        title = App.Screens.Build(hasWon ? "victory" : "defeat");
        PrepareHeroes(title.Find("heroes"));
        light = match.Root.Add(title.Find("dusk"));
        App.Tweens.Run(light, LightTime, t => light.Alpha = WeakLightAlpha * t);
        if (!isSolo) PalaceFall.Show(match.World, 1 - winner);
        float palaceDelay = hasWon ? VictoryTitleDelay : DefeatTitleDelay;
        App.Scheduler.After(match.Root, isSolo ? SoloTitleDelay : palaceDelay, Show);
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
        FogOfWarClient.HideUnits(static _ => true);
        var logo = title.Find(hasWon ? "WinLogo" : "DefeatLogo");
        if (IsPalaceLeft)
        {
            foreach (var widget in title.Find("heroes").Children.Append(logo).Append(title.FindOrNull("rays")))
                if (widget != null) widget.Position.X *= -1;
            if (light is Widget { Look: VictoryLight } lightWidget) lightWidget.Look = VictoryLightLeft;
        }
        ShowHeroes(title.Find("heroes"));
        title.FindOrNull("rays")?.Attach(new SlowRotation());
        var prizes = new CoinAndExpView(title.Find<Widget>("coinAndExpView"), end!);
        var button = title.Find<Widget>("backButton");
        button.Clicked += ShowFinishView;
        button.Attach(new KeyShortcut());
        button.Visible = false;
        App.Sound.Play(hasWon ? "match/Victory" : "match/Defeat");
        if (hasWon) App.Scheduler.After(title, CheerDelay, () => title.Attach(new Ambience("match/Cheer")));
        App.Tweens.Run(title, FadeTime, t => title.Alpha = t);
        App.Tweens.Run(light, FullLightTime, t => light.Alpha = WeakLightAlpha + (1 - WeakLightAlpha) * t,
            delay: FullLightDelay);
        if (title.FindOrNull("rays") is { } rays)
        {
            float alpha = rays.Alpha;
            rays.Alpha = 0;
            App.Tweens.Run(rays, FullLightTime, t => rays.Alpha = alpha * t, delay: FullLightDelay);
        }
        App.Tweens.Run(logo, FadeTime, t => logo.Scale = .6f + .4f * t, Ease.OutBack, onEnd: () =>
        {
            string result = hasWon ? EventAnnounceParam.VICTORY : EventAnnounceParam.DEFEAT;
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, result), this);
        });
        App.Scheduler.After(title, HeroesDelay, () =>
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

    /// <summary>Returns the drawings of the viewer's team. The local hero comes first.</summary>
    Puppet[] GetTeam()
    {
        var localHero = GameManager.GetLocalPlayer();
        var teamMates = GameManager.Heroes.Where(hero => hero != localHero && !GameManager.EnemyHeroes.Contains(hero));
        return [.. teamMates.Prepend(localHero)
            .Select(hero => App.PuppetFiles.Get("puppets/" + HeroLooks.GetDrawing(hero)))];
    }

    /// <summary>Prepares the large pictures of the heroes while the palace falls.</summary>
    void PrepareHeroes(Node places)
    {
        var team = GetTeam();
        for (int i = 0; i < team.Length && places.FindOrNull("hero" + i) is { } place; i++)
            App.Prerenderer.PrepareLook(team[i], place.Size.Y * place.Zoom / PuppetNode.DesignHeight);
    }

    /// <summary>
    /// Shows the viewer's team, with the local hero in the middle. The table contains the clip for each place.
    /// </summary>
    void ShowHeroes(Node places)
    {
        var team = GetTeam();
        for (int i = 0; places.FindOrNull("hero" + i) is Widget picture; i++)
        {
            if (i >= team.Length)
            {
                picture.Destroy();
                continue;
            }
            string clip = picture.Look.Split(':')[1];
            var figure = PuppetNode.Replace(picture, team[i]);
            figure.ClipPlayer.Play(clip, loops: true);
        }
        ShowFaces(places);
        // The stage appears first, then the local hero, then its team mates.
        var widgetsInOrder = places.Children.OrderBy(static child => child.Name).ToArray();
        for (int i = 0; i < widgetsInOrder.Length; i++)
            App.Tweens.Appear(widgetsInOrder[i], HeroEntranceTime, delay: HeroesDelay + NextHeroDelay * i);
    }

    /// <summary>
    /// Moves a team mate in front of the local hero if the local hero hides more of the team mate's face than the other
    /// way round.
    /// </summary>
    internal static void ShowFaces(Node places)
    {
        if (places.FindOrNull("hero0") is not PuppetNode localHero) return;
        foreach (var teamMate in places.Children.OfType<PuppetNode>().ToArray())
            if (teamMate != localHero && GetHiddenFaceWidth(teamMate, localHero) > GetHiddenFaceWidth(localHero,
                teamMate)) teamMate.MoveToFront();
    }

    /// <summary>
    /// Returns how much of a hero's face another hero would hide, if it stood in front: a width in canvas units.
    /// </summary>
    internal static float GetHiddenFaceWidth(PuppetNode hero, PuppetNode other) =>
        GetBounds(hero, "face").Intersect(GetBounds(other)) is { IsEmpty: false } hidden ? hidden.Width : 0;

    static Box GetBounds(PuppetNode hero, string parts = "")
    {
        var box = hero.ClipPlayer.Puppet.GetBounds(hero.ClipPlayer.ClipName, parts: parts);
        var scale = hero.Size.Y / PuppetNode.DesignHeight;
        var feet = hero.Position + hero.Size * (new Vector2(.5f, 1) - hero.Pivot);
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
            rankPanel = Panel.AddTo(match, new QualifyingFinishView(end.Rewards.Rank, ShowFinishView));
            rankPanel.Open();
            return;
        }
        rankPanel?.Close();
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
            onEnd: () => title.Visible = light.Visible = false);
    }

    /// <summary>Returns to the main menu, or to the friends with whom the player came.</summary>
    public void BackMainMenu(bool isBackTeamRoom)
    {
        if (isLeaving) return;
        isLeaving = true;
        SceneTransition.FadeOver(match, hasWon ? VictoryFadeColour : DefeatFadeColour, () =>
        {
            LobbyPlace? teamRoom = end?.TeamRoom;
            GameManager.Leave(App, isBackTeamRoom ? teamRoom ?? new LobbyState.Home("返回房间失败") : null);
        });
    }
}

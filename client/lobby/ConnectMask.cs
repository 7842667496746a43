namespace Velmora.Client.Lobby;

/// <summary>
/// While the player is on his way to a room nothing else can be pressed. When that takes long, a cat walks up and down; and when
/// nobody answers, he reads so and can go home, also from the way into a match.
/// </summary>
sealed class ConnectMask : Component
{
    /// <summary>A good connection shows no cat.</summary>
    const float Patience = .8f;

    Node mask = null!, rejoinTxt = null!, goHomeBtn = null!;
    Widget noLineTxt = null!;
    string noLine = "";
    float waited;

    protected override void OnCreate()
    {
        mask = Scene.Root.Add(Scene.Root.Find("connectMask"));
        (rejoinTxt, noLineTxt, goHomeBtn) = (mask.Find("rejoinTxt"), mask.Find<Widget>("noLineTxt"), mask.Find("goHomeBtn"));
        noLine = noLineTxt.Text;
        Figure.InPlaceOf((Widget)mask.Kids[1], App.Looks.Get("puppets/cat"), "walk");
        ((Widget)goHomeBtn).Clicked += () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            GameLobby.Instance.GoHome();
        };
        goHomeBtn.Attach(new WayOut());
    }

    protected override void OnUpdate(float time)
    {
        bool isBlocked = MenuManager.Instance is { IsConnecting: true } or { IsRejoining: true } or { gameHasStarted: true, IsCutOff: true };
        if (isBlocked && !mask.Visible) waited = 0;
        mask.Visible = isBlocked;
        if (!isBlocked) return;
        mask.ToFront();
        waited += time;
        bool isCutOff = MenuManager.Instance is { IsCutOff: true };
        goHomeBtn.Visible = isCutOff && waited >= Patience;                     // before that he can't see what it costs
        bool isMatch = MenuManager.Instance is { gameHasStarted: true };
        noLineTxt.Visible = isCutOff && (isMatch || !Cloud.Line.IsAway);        // the band says it
        noLineTxt.Text = isMatch ? MenuManager.Localization(Match.WayHome.Price) : noLine;
        rejoinTxt.Visible = !isCutOff && MenuManager.Instance is { IsRejoining: true };
        mask.Alpha = !rejoinTxt.Visible && waited < Patience ? 0 : 1;
    }
}

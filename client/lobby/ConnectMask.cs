namespace Velmora.Client.Lobby;

/// <summary>
/// Blocks all input while the player is on the way to a room. After a moment, a cat walks up and down. If the server
/// doesn't respond, the player reads that and can go home, even on the way into a match. Only the button does that, not
/// Esc, because it may cost them their place.
/// </summary>
sealed class ConnectMask : Component
{
    /// <summary>Seconds before the cat appears, so that players with a good connection don't see it.</summary>
    const float CatDelay = .8f;

    Node mask = null!, rejoinTxt = null!, goHomeBtn = null!;
    Widget noLineTxt = null!;
    string noLine = "";
    float blockedTime;

    protected override void OnCreate()
    {
        mask = Scene.Root.Add(Scene.Root.Find("connectMask"));
        rejoinTxt = mask.Find("rejoinTxt");
        noLineTxt = mask.Find<Widget>("noLineTxt");
        goHomeBtn = mask.Find("goHomeBtn");
        noLine = noLineTxt.Text;
        PuppetNode.Replace((Widget)mask.Children[1], App.PuppetFiles.Get("puppets/cat"), "walk");
        ((Widget)goHomeBtn).Clicked += () =>
        {
            GUISoundManager.Instance?.PlayBackReturnSound();
            GameLobby.Instance.GoHome();
        };
    }

    protected override void OnUpdate(float time)
    {
        bool isBlocked = MenuManager.Instance is { IsConnecting: true } or { IsRejoining: true }
            or { gameHasStarted: true, IsOffline: true };
        if (isBlocked && !mask.Visible) blockedTime = 0;
        mask.Visible = isBlocked;
        if (!isBlocked) return;
        mask.ToFront();
        blockedTime += time;
        bool isOffline = MenuManager.Instance is { IsOffline: true };
        goHomeBtn.Visible = isOffline && blockedTime >= CatDelay;  // the penalty for leaving is shown at the same time
        bool isMatch = MenuManager.Instance is { gameHasStarted: true };
        // The offline banner says the same.
        noLineTxt.Visible = isOffline && (isMatch || !Cloud.Connectivity.IsOffline);
        noLineTxt.Text = isMatch ? MenuManager.Localization(Match.ConnectionLostPrompt.Price) : noLine;
        rejoinTxt.Visible = !isOffline && MenuManager.Instance is { IsRejoining: true };
        mask.Alpha = !rejoinTxt.Visible && blockedTime < CatDelay ? 0 : 1;
    }
}

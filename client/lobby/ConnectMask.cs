namespace Velmora.Client.Lobby;

/// <summary>
/// Blocks all input while the player is entering a room or a match. After a moment, a walking cat appears. If the
/// server doesn't respond, a message and a button to the home screen appear, too. Esc doesn't press that button,
/// because players may lose their place in the room or match.
/// </summary>
sealed class ConnectMask : Component
{
    /// <summary>Seconds before the cat appears, so that players with a good connection don't see it.</summary>
    const float CatDelay = .8f;

    Node mask = null!, rejoinTxt = null!, goHomeBtn = null!;
    Widget messageTxt = null!;
    string offlineText = "";
    float blockedTime;

    protected override void OnCreate()
    {
        mask = Scene.Root.Add(Scene.Root.Find("connectMask"));
        rejoinTxt = mask.Find("rejoinTxt");
        messageTxt = mask.Find<Widget>("noLineTxt");
        goHomeBtn = mask.Find("goHomeBtn");
        offlineText = messageTxt.Text;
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
        mask.MoveToFront();
        blockedTime += time;
        bool isOffline = MenuManager.Instance is { IsOffline: true };
        goHomeBtn.Visible = isOffline && blockedTime >= CatDelay;  // together with the warning about the penalty
        bool isMatch = MenuManager.Instance is { gameHasStarted: true };
        // Outside a match, the offline banner already shows this message.
        messageTxt.Visible = isOffline && (isMatch || !Cloud.Connectivity.IsOffline);
        messageTxt.Text = isMatch ? MenuManager.Localization(Match.ConnectionLostPrompt.LeaveWarning) : offlineText;
        rejoinTxt.Visible = !isOffline && MenuManager.Instance is { IsRejoining: true };
        mask.Alpha = !rejoinTxt.Visible && blockedTime < CatDelay ? 0 : 1;
    }
}

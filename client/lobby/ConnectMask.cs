namespace Velmora.Client.Lobby;

/// <summary>While the lobby is on its way to the room service nothing can be pressed. When that takes long, a cat walks up and down.</summary>
sealed class ConnectMask : Component
{
    /// <summary>The lobby keeps the way blocked for half a second after it has arrived: a good connection shows no cat.</summary>
    const float Patience = .8f;

    Node mask = null!;
    float waited;

    protected override void OnCreate()
    {
        mask = Scene.Root.Add(Scene.Root.Find("connectMask"));
        Figure.InPlaceOf((Widget)mask.Kids[1], App.Looks.Get("puppets/cat"), "walk");
    }

    protected override void OnUpdate(float time)
    {
        bool isBlocked = MenuManager.Instance is { PopUp.IsShown: false } and ({ IsConnecting: true } or { IsRejoining: true });
        if (isBlocked && !mask.Visible) (waited, mask.Visible) = (0, true);
        else if (!isBlocked) mask.Visible = false;
        if (!isBlocked) return;
        mask.ToFront();
        waited += time;
        bool isRejoining = MenuManager.Instance is { IsRejoining: true };
        mask.Find("rejoinTxt").Visible = isRejoining;
        mask.Alpha = !isRejoining && waited < Patience ? 0 : 1;
    }
}

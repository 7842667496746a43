namespace Velmora.Client.Lobby;

/// <summary>What a search shows wherever it stands, over the menu or in the team room: a cat on his way, how long it has lasted, and the ways out.</summary>
sealed class SearchSigns : Component
{
    [Id] readonly Widget contentTxt = null!, matchCancelBtn = null!, lobbyReturnBtn = null!;
    MatchingPopUp search = null!;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        search = MenuManager.Instance!.PopUp;
        Figure.InPlaceOf((Widget)Node.Kids[0], App.Looks.Get("puppets/cat"), "walk");
        matchCancelBtn.Clicked += search.Cancel;
        lobbyReturnBtn.Clicked += search.ToLobby;
    }

    protected override void OnUpdate(float time)
    {
        if (!search.IsShown) return;
        contentTxt.Text = search.Content;
        (matchCancelBtn.Visible, matchCancelBtn.Enabled, lobbyReturnBtn.Visible) = (search.HasCancel, search.CanCancel, search.HasLobbyReturn);
    }
}

namespace Velmora.Client.Lobby;

/// <summary>
/// Shows the state of a search, in front of the menu and in the team room: a walking cat, the waiting time, and the
/// buttons that cancel the search or lead to the home screen.
/// </summary>
sealed class SearchIndicator : Component
{
    [Id] readonly Widget contentTxt = null!, matchCancelBtn = null!, lobbyReturnBtn = null!;
    MatchingPopUp search = null!;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        search = MenuManager.Instance!.PopUp;
        PuppetNode.Replace((Widget)Node.Children[0], App.PuppetFiles.Get("puppets/cat"), "walk");
        matchCancelBtn.Clicked += search.Cancel;
        lobbyReturnBtn.Clicked += search.ShowHomeScreen;
    }

    protected override void OnUpdate(float time)
    {
        if (!search.IsShown) return;
        contentTxt.Text = search.Content;
        matchCancelBtn.Visible = search.HasCancel;
        matchCancelBtn.Enabled = search.CanCancel;
        lobbyReturnBtn.Visible = search.HasLobbyReturn;
    }
}

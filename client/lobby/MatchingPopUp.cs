namespace Velmora.Client.Lobby;

/// <summary>What a player sees while he waits for a match, and what he can press then.</summary>
public sealed class MatchingPopUp
{
    const float CancelAfter = 5;

    public bool IsShown { get; private set; }
    public string Content { get; private set; } = "";

    public bool CanCancel { get; private set; }

    public bool HasCancel, HasLobbyReturn, HasRoomReturn;
    public Action? Cancel, ToLobby, ToRoom;

    /// <summary>A search has begun.</summary>
    public event Action? Opened;

    public void Show(string content, Action cancel, bool canCancel = true)
    {
        (IsShown, Content, Cancel, CanCancel) = (true, content, cancel, canCancel);
        (HasCancel, HasLobbyReturn, HasRoomReturn, ToLobby, ToRoom) = (true, false, false, null, null);
        GUISoundManager.Instance?.PlayEnterMatchingStageSound();
        Opened?.Invoke();
    }

    /// <param name="time">seconds he has waited</param>
    public void UpdateContent(string content, float time)
    {
        Content = content;
        if (time > CancelAfter) CanCancel = true;
    }

    /// <summary>The match is there: nothing can be called off any more.</summary>
    public void Close(string content) => (Content, HasCancel, HasLobbyReturn, HasRoomReturn) = (content, false, false, false);

    public void Hide() => IsShown = false;
}

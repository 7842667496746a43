using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>
/// The chat of a room. The room stores the latest messages, so players receive them even if they were offline.
/// </summary>
public sealed class RoomMessages(GameLobby lobby)
{
    const int MaxLines = 30;
    const string Grey = "#C4C4C4";

    readonly List<string> lines = [];

    /// <summary>
    /// The player's messages that the room hasn't confirmed yet. They are sent again after a lost connection.
    /// </summary>
    readonly List<string> unconfirmedMessages = [];

    /// <summary>The room whose messages were read last, and the number of the last one.</summary>
    (string Room, long Number) lastRead;

    /// <summary>
    /// The chat of the room, the newest line last. The player's messages are grey until the room has confirmed them.
    /// </summary>
    public IReadOnlyList<string> Lines =>
        [.. lines, .. unconfirmedMessages.Select(text =>
            $"<color={Grey}>{PlayerName}{LocalizationUtil.Colon}{RichText.Escape(text)}{SendingMark}</color>")];

    static string PlayerName => RichText.Escape(UserManager.Instance.UserName);
    string SendingMark => lobby.Navigator.IsOffline ? $"  ({MenuManager.Localization("正在发送")})" : "";

    /// <summary>Handles the room's new messages.</summary>
    public void Read(Online.Room room)
    {
        bool isNewRoom = lastRead.Room != room.Name;
        if (isNewRoom) lastRead = (room.Name, 0);
        foreach (var message in room.RecentMessages.Where(message => message.Number > lastRead.Number).ToArray())
        {
            lastRead.Number = message.Number;
            if (message.UserId == UserManager.Instance.ObjectId) unconfirmedMessages.Remove(message.Text);
            if (string.IsNullOrWhiteSpace(message.Text)) continue;
            if (message.Key == PlayerProperties.ChatText.Name) Show(message, room.FindPlayer(message.UserId));
            // When the player enters the room, its messages may explain the end of an old search.
            else if (!isNewRoom || lobby.State is LobbyState.Search) lobby.Team.ReportSearchObstacle(message.Text);
        }
    }

    /// <summary>Adds a line to the chat.</summary>
    /// <param name="player">null if the sender has left</param>
    void Show(RoomMessage message, RoomPlayer? player)
    {
        if (UserManager.Instance.HasBlocked(message.UserId)) return;
        int side = lobby.State is LobbyState.CustomRoom
            ? player?.Properties.Get(PlayerProperties.Side) ?? PlayerProperties.SpectatorSide : 0;
        string colour = side switch { 0 => "#4F95E2", 1 => "#E2634F", _ => "#4FE266" };
        string text = RichText.Escape(SensitiveWordsManager.Mask(message.Text));
        lines.Add($"<color={colour}>{RichText.Escape(message.NickName)}{LocalizationUtil.Colon}</color>{text}");
        if (lines.Count > MaxLines) lines.RemoveAt(0);
    }

    /// <summary>Sends a chat message to all players in the room.</summary>
    public void SendChat(string text)
    {
        unconfirmedMessages.Add(text);
        Send(text);
        lobby.NotifyChanged();
    }

    static void Send(string text) =>
        UIMain.Client?.LocalPlayer.SetProperties(new() { { PlayerProperties.ChatText, text } });

    /// <summary>Sends the unconfirmed messages again. Called when the player has entered the room.</summary>
    public void ResendMessages(Online.Room room)
    {
        Read(room);
        foreach (string text in unconfirmedMessages) Send(text);
    }

    /// <summary>
    /// Clears the chat when the player goes to another room. Messages that the old room hasn't confirmed are lost, and
    /// the player is told so.
    /// </summary>
    public void Clear()
    {
        if (unconfirmedMessages.Count > 0) lobby.ShowToast(TapChatAPI.MessageLost);
        unconfirmedMessages.Clear();
        lines.Clear();
    }
}

using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>What players say in a room. The room keeps the last words, so a player whose connection was broken reads them afterwards.</summary>
public sealed class RoomMessages(GameLobby lobby)
{
    const int MaxLines = 30;
    const string Grey = "#8E8A96";

    readonly List<string> said = [];

    /// <summary>What the player has said, and the room hasn't shown yet. It is sent again after a break.</summary>
    readonly List<string> unsent = [];

    /// <summary>The room whose words were read last, and the number of the last one.</summary>
    (string Room, long Number) read;

    /// <summary>What was said in the room, the newest last. The player's own words are grey until the room has them. Friends who search talk on.</summary>
    public IReadOnlyList<string> Lines => [.. said, .. unsent.Select(text => $"<color={Grey}>{Name}：{RichText.Escape(text)}{Sending}</color>")];

    static string Name => RichText.Escape(UserManager.Instance.UserName);
    string Sending => lobby.Navigator.IsOffline ? $"  ({MenuManager.Localization("正在发送")})" : "";

    /// <summary>Is told what a player says while heroes are chosen.</summary>
    public Action<RoomPlayer, string>? HeroSelectionMessageReceived { get; set; }

    /// <summary>Reads what is new in the room.</summary>
    public void Read(Online.Room room)
    {
        bool isFirst = read.Room != room.Name;
        if (isFirst) read = (room.Name, 0);
        foreach (var word in room.RecentMessages.Where(word => word.Number > read.Number).ToArray())
        {
            read.Number = word.Number;
            if (word.UserId == UserManager.Instance.ObjectId) unsent.Remove(word.Text);
            if (string.IsNullOrWhiteSpace(word.Text) || UserManager.Instance.HasBlocked(word.UserId)) continue;
            var player = room.FindPlayer(word.UserId);
            if (word.Key == PlayerProperties.ChatText.Name) Show(word, player);
            else if (isFirst) continue;                         // what was meant for that moment
            else if (word.Key == PlayerProperties.SearchObstacle.Name) lobby.Team.ReportSearchObstacle(word.Text);
            else if (player != null) HeroSelectionMessageReceived?.Invoke(player, SensitiveWordsManager.Mask(word.Text));
        }
    }

    /// <summary>Strangers who share a search don't read along.</summary>
    /// <param name="player">null: the speaker has left</param>
    void Show(RoomMessage word, RoomPlayer? player)
    {
        if (lobby.Team.Party is { } party && !party.All.Contains(word.UserId)) return;
        int side = lobby.State is LobbyState.CustomRoom ? player?.Properties.Get(PlayerProperties.Side) ?? PlayerProperties.SpectatorSide : 0;
        string colour = side switch { 0 => "#4F95E2", 1 => "#E2634F", _ => "#4FE266" };
        said.Add($"<color={colour}>{RichText.Escape(word.NickName)}：</color>{RichText.Escape(SensitiveWordsManager.Mask(word.Text))}");
        if (said.Count > MaxLines) said.RemoveAt(0);
    }

    /// <summary>Says something to all in the room, in the colour of the player's team.</summary>
    public void Say(string text)
    {
        unsent.Add(text);
        Say(PlayerProperties.ChatText, text);
        lobby.NotifyChanged();
    }

    public static void Say(PropertyKey<string> key, string text) => UIMain.Client?.LocalPlayer.SetProperties(new() { { key, text } });

    /// <summary>Sends what the room doesn't have. The player has just entered it.</summary>
    public void Resume(Online.Room room)
    {
        Read(room);
        foreach (string text in unsent) Say(PlayerProperties.ChatText, text);
    }

    /// <summary>Forgets all lines: the player goes to another room.</summary>
    public void Clear()
    {
        if (unsent.Count > 0) lobby.ShowToast(TapChatAPI.Lost);
        unsent.Clear();
        said.Clear();
    }
}

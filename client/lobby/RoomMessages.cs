using Velmora.Screen.Text;

namespace Velmora.Client.Lobby;

/// <summary>Players of a room talk through what they write of themselves: each change that names a message is one.</summary>
public sealed class RoomMessages(GameLobby lobby)
{
    public const string None = "-1", Hinders = "Hinders";
    const int MostLines = 30;
    const string Grey = "#8E8A96";

    readonly List<string> said = [];

    /// <summary>What he has said, and the room hasn't heard. After a break it is said again.</summary>
    readonly List<string> unheard = [];

    /// <summary>In which room he has heard something last, and by which change.</summary>
    (string Room, long Change) heard;

    /// <summary>What was said in the room, the newest last; in grey what is on its way there. Friends who search talk on.</summary>
    public IReadOnlyList<string> Lines => [.. said, .. unheard.Select(text => $"<color={Grey}>{Name}：{RichText.Plain(text)}{Sending}</color>")];

    static string Name => RichText.Plain(UserManager.Instance.UserName);
    string Sending => lobby.Guide.IsCutOff ? $"  ({MenuManager.Localization("正在发送")})" : "";

    /// <summary>Somebody says something while heroes are chosen.</summary>
    public Action<RoomPlayer, string>? SaidChoosing { get; set; }

    public void Hear(RoomPlayer player, Properties changed)
    {
        switch (changed.Get(InPlayer.Message))
        {
            case "SelectionChat": Read(player, changed, InPlayer.SaysChoosing, text => SaidChoosing?.Invoke(player, text)); break;
            case Hinders: lobby.Team.TellHindrance(player.Properties.Get(InPlayer.Hinders)); break;
            case "RoomChat":
                if (MenuManager.Room is { } room) heard = (room.Name, room.Known);
                Read(player, changed, InPlayer.Says, text => Chat(player, text));
                break;
        }
    }

    /// <summary>Says something to all in the room, the player himself included.</summary>
    public static void Send(string message, Key<string>? key = null, string value = "")
    {
        var own = new Properties { { InPlayer.Message, message } };
        if (key != null) own.Add(key, value);
        UIMain.Client?.LocalPlayer?.SetProperties(own);
    }

    /// <summary>The sender takes back what he said: who comes later isn't told again.</summary>
    void Read(RoomPlayer player, Properties said, Key<string> key, Action<string> then)
    {
        // Who leads the room may have blocked him: nobody else hears it, and he isn't to know that.
        string text = (player.IsLocal && !said.Has(key) ? player.Properties : said).Get(key);
        if (string.IsNullOrWhiteSpace(text) || UserManager.Instance.HasBlocked(player.UserId)) return;
        then(SensitiveWordsManager.Mask(text));
        if (player.IsLocal && unheard.Count == 0) player.SetProperties(new() { { key, "" } });
    }

    /// <summary>To all in the room. They read it in the colour of his team.</summary>
    public void Say(string text)
    {
        unheard.Add(text);
        Send("RoomChat", InPlayer.Says, text);
        lobby.Tell();
    }

    /// <summary>He is in his room again: it has heard all up to what it knows of him.</summary>
    public void Resume()
    {
        var me = UIMain.Client!.LocalPlayer;
        int heard = unheard.LastIndexOf(me.Properties.Get(InPlayer.Says)) + 1;
        foreach (string text in unheard.Take(heard).ToArray()) Chat(me, text);
        foreach (string text in unheard) Send("RoomChat", InPlayer.Says, text);
    }

    /// <summary>What the others have said while he was away.</summary>
    public void CatchUp(Online.Room room, IReadOnlyList<RoomWord> words)
    {
        foreach (var word in words)
        {
            if (heard.Room == room.Name && word.Number <= heard.Change) continue;
            heard = (room.Name, word.Number);
            Chat(word.UserId, word.NickName, room.Players.FirstOrDefault(player => player.Number == word.Player), SensitiveWordsManager.Mask(word.Text));
        }
        lobby.Tell();
    }

    /// <summary>Another room: here nobody has said anything.</summary>
    public void Clear()
    {
        if (unheard.Count > 0) lobby.Say(TapChatAPI.Lost);
        unheard.Clear();
        said.Clear();
    }

    /// <summary>Strangers who share a search don't read along. Who has said it the room knows, and not the line.</summary>
    void Chat(RoomPlayer player, string text)
    {
        Chat(player.UserId, player.NickName, player, text);
        if (player.IsLocal) unheard.Remove(text);
    }

    /// <param name="player">null: he has left meanwhile</param>
    void Chat(string id, string name, RoomPlayer? player, string text)
    {
        if (lobby.Team.Party is { } party && !party.All.Contains(id)) return;
        int side = lobby.State is LobbyState.OwnRoom ? player?.Properties.Get(InPlayer.Side) ?? InPlayer.Watches : 0;
        string colour = side switch { 0 => "#4F95E2", 1 => "#E2634F", _ => "#4FE266" };
        said.Add($"<color={colour}>{RichText.Plain(name)}：</color>{RichText.Plain(text)}");
        if (said.Count > MostLines) said.RemoveAt(0);
    }
}

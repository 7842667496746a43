using Velmora.Screen.Text;

namespace Velmora.Client;

/// <summary>Where a wish for a team comes from; <see cref="SetTeam"/> marks the answer.</summary>
public enum TeamSelectEntrance { OnJoin, OnEnter, SwitchTeam, SetTeam }

/// <summary>A room that players open themselves: who plays where, who watches, bots, clones, and talk.</summary>
public partial class MenuManager
{
    const int MostLines = 30, KeyLength = 6;

    readonly List<string> chat = [];

    /// <summary>What was said in the room, the newest last.</summary>
    public IReadOnlyList<string> RoomTalk => chat;

    public bool isFillAi, isClone;

    /// <summary>Of a private room; empty: all may enter.</summary>
    public string GetRoomKey() => Room?.Properties.Text(ROOM_KEY) is { Length: KeyLength } key ? key : "";

    /// <summary>The settings of the match, by whoever leads the room.</summary>
    public void SendRoomProperties()
    {
        if (IsMaster) Room!.SetProperties(new() { { "map", 0 }, { "seed", chance.Next(100) }, { "fillai", isFillAi ? 1 : 0 }, { "isClone", isClone ? 1 : 0 } });
    }

    public void InitPlayerTeamId(int team, TeamSelectEntrance entrance)
    {
        if (Room == null) return;
        Client!.LocalPlayer.SetProperties(new() { { "init_select_team", team }, { "select_entrance", (int)entrance }, { Message, "RoomSetTeam" } });
        Memory.Team = team;
    }

    public int CountTeam(int team) => Room?.Players.Count(p => p.Properties.Int("team") == team) ?? 0;

    public void SwitchTeam()
    {
        if (Room == null) return;
        GUISoundManager.Instance?.PlayCommonButtonClick();
        bool has0 = CountTeam(0) < TeamSize, has1 = CountTeam(1) < TeamSize;
        int? team = TeamID switch { 0 => has1 ? 1 : null, 1 => has0 ? 0 : null, _ => has0 ? 0 : has1 ? 1 : null };
        if (team is { } free) InitPlayerTeamId(free, TeamSelectEntrance.SwitchTeam);
    }

    public void SwitchObserver() => InitPlayerTeamId(ObserverTeamId, TeamSelectEntrance.SwitchTeam);

    /// <summary>All members answer, each as it counts; the last answer holds.</summary>
    void AnswerTeam(RoomPlayer player)
    {
        var has = player.Properties;
        var entrance = (TeamSelectEntrance)has.Int("select_entrance", (int)TeamSelectEntrance.SetTeam);
        if (entrance == TeamSelectEntrance.SetTeam) return;
        int in0 = Room!.Players.Count(p => p.Properties.Has("team") && p.Properties.Int("team") == 0), in1 = Room.Players.Count(p => p.Properties.Int("team") == 1);
        int wish = has.Int("init_select_team"), now = has.Int("team", ObserverTeamId);
        int team = entrance != TeamSelectEntrance.SwitchTeam ? in0 < TeamSize ? 0 : in1 < TeamSize ? 1 : ObserverTeamId
            : wish == ObserverTeamId || wish == 1 && in1 < TeamSize || wish == 0 && in0 < TeamSize ? wish : now;
        if (player.IsLocal) Memory.Team = team;
        player.SetProperties(new() { { "team", team }, { "select_entrance", (int)TeamSelectEntrance.SetTeam }, { Message, "RoomSetTeam" } });
    }

    public void ChangeFillAiState() => Flip(ref isFillAi, "fillai", ref isClone, "isClone");

    public void ChangeCloneState()
    {
        Flip(ref isClone, "isClone", ref isFillAi, "fillai");
        if (isClone) Toast("每队都用同一位英雄，没有机器人");
    }

    /// <summary>Bots don't play clones: one switch puts the other off.</summary>
    void Flip(ref bool one, string key, ref bool other, string otherKey)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        one = !one;
        var changes = new Properties { { key, one ? 1 : 0 } };
        if (one && other)
        {
            other = false;
            changes[otherKey] = 0;
        }
        if (IsMaster) Room!.SetProperties(changes);
        Changed?.Invoke();
    }

    void ResetRoomState() => isFillAi = isClone = false;

    /// <summary>To all in the room, in the colour of the player's team.</summary>
    public void Say(string text)
    {
        text = SensitiveWordsManager.Instance?.StringCheckAndReplace(text) ?? text;
        if (string.IsNullOrWhiteSpace(text)) return;
        string colour = IsTeamMode(modeType) || TeamID == 0 ? "#4F95E2" : TeamID == 1 ? "#E2634F" : "#4FE266";
        Send("RoomChat", "chat_content", $"<color={colour}>{RichText.Plain(Player.UserName)}：</color>{RichText.Plain(text)}");
    }

    void Chat(RoomPlayer player, string line)
    {
        if (Team.isMatching && !Team.matchAllPlayerInfos.Contains(player.UserId)) return;
        chat.Add(line);
        if (chat.Count > MostLines) chat.RemoveAt(0);
    }
}

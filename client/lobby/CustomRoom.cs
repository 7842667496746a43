using Velmora.Screen.Text;

namespace Velmora.Client;

/// <summary>A room that players open themselves: who plays where, who watches, bots, clones, and talk.</summary>
public partial class MenuManager
{
    const int MostLines = 30, KeyLength = 6;

    readonly List<string> chat = [];

    /// <summary>What was said in the room, the newest last.</summary>
    public IReadOnlyList<string> RoomTalk => chat;

    public bool isFillAi, isClone;

    /// <summary>Of a private room; empty: all may enter.</summary>
    public string GetRoomKey() => Room is { } room && InRoom.IsLocked(room.Properties) ? room.Properties.Get(InRoom.Lock) : "";

    /// <summary>The settings of the match, by whoever leads the room.</summary>
    public void SendRoomProperties()
    {
        if (IsMaster) Room!.SetProperties(new() { { InRoom.Seed, chance.Next(100) }, { InRoom.HasBots, isFillAi }, { InRoom.AreClones, isClone } });
    }

    public void InitPlayerTeamId(int team, TeamSelectEntrance entrance)
    {
        if (Room == null) return;
        Client!.LocalPlayer.SetProperties(new() { { InPlayer.WantedSide, team }, { InPlayer.Entrance, entrance }, { InPlayer.Message, "RoomSetTeam" } });
        Memory.Team = team;
    }

    public int CountTeam(int team) => Room?.Players.Count(p => p.Properties.Get(InPlayer.Side) == team) ?? 0;

    public void SwitchTeam()
    {
        if (Room == null) return;
        GUISoundManager.Instance?.PlayCommonButtonClick();
        bool has0 = CountTeam(0) < TeamSize, has1 = CountTeam(1) < TeamSize;
        int? team = TeamID switch { 0 => has1 ? 1 : null, 1 => has0 ? 0 : null, _ => has0 ? 0 : has1 ? 1 : null };
        if (team is { } free) InitPlayerTeamId(free, TeamSelectEntrance.SwitchTeam);
    }

    public void SwitchObserver() => InitPlayerTeamId(ObserverTeamId, TeamSelectEntrance.SwitchTeam);

    /// <summary>The room has answered his wish.</summary>
    void TakeSide(RoomPlayer player)
    {
        if (player.IsLocal) Memory.Team = player.Properties.Get(InPlayer.Side);
    }

    public void ChangeFillAiState() => Flip(ref isFillAi, InRoom.HasBots, ref isClone, InRoom.AreClones);

    public void ChangeCloneState()
    {
        Flip(ref isClone, InRoom.AreClones, ref isFillAi, InRoom.HasBots);
        if (isClone) Toast("每队都用同一位英雄，没有机器人");
    }

    /// <summary>Bots don't play clones: one switch puts the other off.</summary>
    void Flip(ref bool one, Key<bool> key, ref bool other, Key<bool> otherKey)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        one = !one;
        var changes = new Properties { { key, one } };
        if (one && other)
        {
            other = false;
            changes.Add(otherKey, false);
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
        Send("RoomChat", InPlayer.Says, $"<color={colour}>{RichText.Plain(Player.UserName)}：</color>{RichText.Plain(text)}");
    }

    void Chat(RoomPlayer player, string line)
    {
        if (Team.isMatching && !Team.matchAllPlayerInfos.Contains(player.UserId)) return;
        chat.Add(line);
        if (chat.Count > MostLines) chat.RemoveAt(0);
    }
}

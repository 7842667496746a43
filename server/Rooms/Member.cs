using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>A player with a seat in a room.</summary>
sealed class Member
{
    /// <summary>Milliseconds. A client asks every five seconds. One whose connection has broken comes back at once, or not.</summary>
    const long LongestSilence = 15_000, LongestBreak = 3000, JustNow = 7000;

    public required string User { get; init; }
    public Properties Properties { get; init; } = [];
    public int Number { get; set; }
    public string NickName { get; set; } = "";

    /// <summary>The address from which the player comes.</summary>
    public string House { get; set; } = "";

    /// <summary>When the player got this seat, and as whom they search, if a match is searched here.</summary>
    public long Since { get; set; }
    public Searcher? Searcher { get; set; }

    /// <summary>The player's client, and the address of the machine to which it is connected.</summary>
    public Guid Program { get; set; }
    public int Run { get; set; }
    public string Machine { get; set; } = "";

    /// <summary>The number of the client's last request that is done.</summary>
    public long Asked { get; set; }

    /// <summary>The number of the room when the player came. Earlier words weren't for them.</summary>
    public long HearsFrom { get; set; }

    /// <summary>When the player's connection was lost; 0: the player is there.</summary>
    public long Away { get; set; }

    /// <summary>The player has left, or gone to another room. Requests from before mean nothing any more, however late they arrive.</summary>
    public bool HasLeft { get; set; }

    long heard, lostUntil;

    /// <summary>The connection has broken, and the player may come back with another client.</summary>
    [JsonIgnore] public bool IsLost => lostUntil > 0;

    public bool Is(RoomGuest guest) => Program == guest.Program && Run == guest.Run;

    public void Sit(Visit visit)
    {
        (NickName, House, Machine) = (visit.Name, visit.House, visit.Machine);
        (Program, Run) = (visit.Guest.Program, visit.Guest.Run);
    }

    public void Hear(long now) => (heard, lostUntil) = (now, 0);

    public void Lose(long now) => lostUntil = now + LongestBreak;

    /// <summary>The player's machine or the room's is gone. The client has yet to notice, and to find another.</summary>
    public void Expect(long now) => (heard, lostUntil) = (now, now + LongestSilence);

    /// <summary>The client was heard just now. No match begins without it.</summary>
    public bool IsHere(long now) => Away == 0 && !IsLost && now - heard < JustNow;

    public bool IsGone(long now) => now - heard > LongestSilence || (IsLost && now > lostUntil);
}

using System.Text.Json.Serialization;

namespace Velmora.Server;

/// <summary>Somebody with a seat in a room.</summary>
sealed class Member
{
    /// <summary>Milliseconds. A client asks every five seconds. One whose connection has broken comes back at once, or not.</summary>
    const long LongestSilence = 15_000, LongestBreak = 3000, JustNow = 7000;

    public required string User { get; init; }
    public Properties Properties { get; init; } = [];
    public int Number { get; set; }
    public string NickName { get; set; } = "";

    /// <summary>The address from which he came.</summary>
    public string House { get; set; } = "";

    /// <summary>Since when he has had this seat; and as whom he searches, if a match is searched here.</summary>
    public long Since { get; set; }
    public Searcher? Searcher { get; init; }

    /// <summary>The client that he sits at, and the address of the machine that it asks.</summary>
    public Guid Program { get; set; }
    public int Run { get; set; }
    public string Machine { get; set; } = "";

    /// <summary>The number of the last thing that his client has asked, and that is done.</summary>
    public long Asked { get; set; }

    /// <summary>He has all changes up to here, and only asks for later ones.</summary>
    public long Knows { get; set; }

    /// <summary>He himself has said that he has all up to here.</summary>
    public long Confirmed { get; set; }

    /// <summary>Since when he is away; 0: he is there.</summary>
    public long Away { get; set; }

    /// <summary>By himself, or to another room: what he had asked before means nothing any more, however late it arrives.</summary>
    public bool HasLeft { get; set; }

    long heard, lostUntil;

    /// <summary>His connection has broken, and he may sit down at another client.</summary>
    [JsonIgnore] public bool IsLost => lostUntil > 0;

    public bool Is(RoomGuest guest) => Program == guest.Program && Run == guest.Run;

    public void Sit(Visit visit)
    {
        (NickName, House, Machine) = (visit.Name, visit.House, visit.Machine);
        (Program, Run) = (visit.Guest.Program, visit.Guest.Run);
    }

    public void Hear(long now) => (heard, lostUntil) = (now, 0);

    public void Lose(long now) => lostUntil = now + LongestBreak;

    /// <summary>His machine or the room's is gone. He has yet to notice, and to find another.</summary>
    public void Expect(long now) => (heard, lostUntil) = (now, now + LongestSilence);

    /// <summary>He has been heard just now: no match begins without him.</summary>
    public bool IsHere(long now) => Away == 0 && !IsLost && now - heard < JustNow;

    public bool IsGone(long now) => now - heard > LongestSilence || (IsLost && now > lostUntil);
}

namespace Velmora.Server;

/// <summary>What is said in a room, until all who have a place there have it.</summary>
sealed class RoomWords
{
    /// <summary>A game shows no more.</summary>
    const int Most = 30;

    public List<RoomWord> Said { get; init; } = [];

    /// <summary>Who has gone from here to search with his friends, and up to which change he has heard: they come back.</summary>
    public Dictionary<string, long> Away { get; init; } = [];

    public void Hear(Member by, Properties said, long number)
    {
        if (said.Get(InPlayer.Says) is not { Length: > 0 and <= ChatMessage.Longest } text) return;
        Said.Add(new(number, by.Number, by.User, by.NickName, text));
        if (Said.Count > Most) Said.RemoveAt(0);
    }

    /// <summary>What was said while he couldn't hear it. What he has said himself he knows.</summary>
    public RoomWord[] For(Member member) => [.. Said.Where(word => word.Number > member.Confirmed && word.UserId != member.User)];

    public void Forget(IEnumerable<Member> members)
    {
        if (Said.Count == 0) return;
        long known = members.Select(static member => member.Confirmed).Concat(Away.Values).DefaultIfEmpty(long.MaxValue).Min();
        Said.RemoveAll(word => word.Number <= known);
    }
}

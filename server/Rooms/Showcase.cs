namespace Velmora.Server;

/// <summary>What one sees of rooms without entering any. It is counted anew a few times a second, however many look.</summary>
sealed class Showcase(RoomBook book)
{
    const int Most = 200, Fresh = 250;

    /// <param name="Number">Of the list; it stays while the list does.</param>
    public sealed record View(long At, LobbyStatistics[] Lobbies, long Number, RoomEntry[] Rooms);

    readonly Dictionary<string, View> views = [];

    public View Of(string place)
    {
        if (views.TryGetValue(place, out var known) && book.Now - known.At < Fresh) return known;
        if (views.Count > 100) views.Clear();
        var here = book.Rooms.Where(r => r.Place == place).ToArray();
        LobbyStatistics[] lobbies = [Count("", isFiltered: false), Count("customSqlLobby", isFiltered: true)];
        RoomEntry[] rooms = [.. here.Where(r => r is { IsVisible: true, IsFiltered: false }).Take(Most)
            .Select(r => new RoomEntry(r.Name, r.Members.Count, r.Options.MaxPlayers, false, r.Listed.Copy()))];
        bool isSame = known != null && known.Rooms.Length == rooms.Length && rooms.Zip(known.Rooms).All(both => both.First.IsSame(both.Second));
        return views[place] = new(book.Now, lobbies, isSame ? known!.Number : book.Now, rooms);

        LobbyStatistics Count(string lobby, bool isFiltered)
        {
            var own = here.Where(r => r.IsFiltered == isFiltered).ToArray();
            return new(lobby, own.Sum(r => r.Present.Count()), own.Length);
        }
    }
}

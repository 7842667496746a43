/*
 * Checks which of three fixed rooms a RoomFilter finds and which texts its constructor refuses.
 * Semicolons separate alternatives, tried from left to right, and AND joins conditions within one.
 */
namespace Velmora.Server.Tests;

public sealed class RoomFilterTests
{
    /// <summary>
    /// "hidden" is missing from LobbyProperties, so a filter on it finds nothing although a room
    /// has the value.
    /// </summary>
    static HeldRoom Room(string name, Properties properties) =>
        new() { Name = name, Place = "", Properties = properties, Options = new(6) { LobbyProperties = ["C0", "C3", "C5", "C6", "C9"] } };

    /// <summary>
    /// The order counts: "C0=0 AND C5&lt;3" fits both low and open, and the first is expected.
    /// </summary>
    static readonly HeldRoom[] rooms =
    [
        Room("low", new() { { "C0", 0 }, { "C3", "1.3.0" }, { "C5", 1 }, { "C6", 0 }, { "hidden", 1 } }),
        Room("open", new() { { "C0", 0 }, { "C3", "1.3.0" }, { "C5", 2 }, { "C6", 2 } }),
        Room("star", new() { { "C0", 4 }, { "C3", "it is; AND" }, { "C9", 1L } }),
    ];

    /// <summary>
    /// No room has C6 = 1, but low fits C5 BETWEEN -1 AND 1, so that filter never gets to star.
    /// Types must match as well: '1' is not 1.
    /// </summary>
    [Theory]
    [InlineData("C5 = 1", "low")]
    [InlineData("C0=0 AND C5<3", "low")]
    [InlineData("\t C5  BETWEEN 2 AND 4  AND C3 = '1.3.0' ", "open")]
    [InlineData(" C6 = 1 ; C5 BETWEEN -1 AND 1 ; C9 = 1 ", "low")]
    [InlineData(" ; C9 = 1 ", "star")]
    [InlineData("C5 = 9;;C9 BETWEEN 1 AND 1;", "star")]
    [InlineData("C3 = '1.3'", null)]
    [InlineData("C5 = '1'", null)]
    [InlineData("C3 = 1", null)]
    [InlineData("hidden = 1", null)]
    [InlineData("C5 < 1", null)]
    [InlineData("", null)]
    public void The_first_alternative_that_any_room_fits_counts(string filter, string? found) => Assert.Equal(found, new RoomFilter(filter).Find(rooms, room => room.Listed)?.Name);

    /// <summary>
    /// A valid beginning does not help: anything left over after a condition is refused too.
    /// </summary>
    [Theory, InlineData("C5"), InlineData("C5 ="), InlineData("C5 > 1"), InlineData("C5 = 1 OR 1 = 1"), InlineData("C5 = 1 AND"), InlineData("C5 BETWEEN 1"), InlineData("C3 = 'a"),
        InlineData("= 1"), InlineData("C5 = 1 C6 = 1"), InlineData("C5 < 'a'"), InlineData("C5 = 99999999999999999999"), InlineData("C5 = 1 -- and more")]
    public void What_is_no_filter_is_refused(string filter) =>
        Assert.Equal((int)JoinFailure.InvalidOperation, Assert.Throws<CloudException>(() => new RoomFilter(filter)).Code);
}

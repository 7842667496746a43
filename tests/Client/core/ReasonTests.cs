/*
 * Collects the texts that can explain a refusal and looks each one up in the text table. The codes
 * come from Refused and JoinFailure by reflection, and go through Guide, Reason and each lobby
 * state. Terms without a complete entry end up in the list that is compared with [], so a failure
 * names them.
 */
using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

public sealed class ReasonTests
{
    /// <summary>
    /// Needs one instance of each public type nested in LobbyState. The test compares the counts,
    /// so a new state fails until it is added here.
    /// </summary>
    static readonly LobbyState[] states =
    [
        new LobbyState.Home(), new LobbyState.List(), new LobbyState.OwnRoom(MatchModeType.CreateRoom), new LobbyState.Team(MatchModeType.Matching, ""),
        new LobbyState.Search(MatchModeType.Matching, null, 0), new LobbyState.Match(MatchModeType.Matching, "", null, 0)
    ];

    /// <summary>
    /// All reasons why the server refuses a request or keeps a player out. A reason with a value in it wouldn't be found in any language.
    /// </summary>
    [Fact]
    public void Every_refusal_has_a_text_in_every_language()
    {
        using var test = new TestScene();
        int[] refused = [.. typeof(Refused).GetFields().Select(static code => (int)code.GetValue(null)!)];
        // Refused codes are cast to JoinFailure as well, so the methods that take a JoinFailure
        // are also tested with those numbers.
        JoinFailure[] notLetIn = [.. Enum.GetValues<JoinFailure>(), .. refused.Select(static code => (JoinFailure)code)];
        var wanted = typeof(Wanted).GetFields(BindingFlags.Static | BindingFlags.Public).Select(static field => field.GetValue(null)).OfType<Wanted>();
        Assert.Equal(typeof(LobbyState).GetNestedTypes().Length, states.Length);
        string?[] terms =
        [
            .. notLetIn.Select(Guide.Words), .. refused.Select(Reason.Of),
            .. notLetIn.SelectMany(static code => states.SelectMany(state => new[] { state.Refusal(code, true), state.Refusal(code, false) })),
            .. wanted.SelectMany(static what => new[] { what.Refused, what.Already, what.TooLittle, what.Changed }),
            .. new[] { "", EnterMatch.Outlived, EnterMatch.WentOn }.Select(LobbyState.Match.WhyOver)
        ];
        // Null and empty terms mean that there is nothing to say, so they are skipped. A term
        // fails if FindAll returns nothing for its key or if one of the translations is empty.
        Assert.Equal([], terms.Where(static term => term is { Length: > 0 }).Distinct()
            .Where(term => test.App.Texts.FindAll(MenuManager.Key(term!)) is not { Count: > 0 } all || all.Contains("")));
    }
}

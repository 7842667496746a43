using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

public sealed class ErrorTextTests
{
    static readonly LobbyState[] states =
    [
        new LobbyState.Home(), new LobbyState.List(), new LobbyState.CustomRoom(MatchModeType.CreateRoom),
        new LobbyState.Team(MatchModeType.Matching, ""),
        new LobbyState.Search(MatchModeType.Matching, null, 0),
        new LobbyState.Match(MatchModeType.Matching, "", null, 0)
    ];

    /// <summary>
    /// All reasons why the server refuses a request or keeps a player out. A reason with a value in it wouldn't be
    /// found in any language.
    /// </summary>
    [Fact]
    public void Every_refusal_has_a_text_in_every_language()
    {
        using var test = new TestScene();
        int[] refused = [.. typeof(CloudError).GetFields().Select(static code => (int)code.GetValue(null)!)];
        JoinFailure[] notLetIn = [.. Enum.GetValues<JoinFailure>(),
            .. refused.Select(static code => (JoinFailure)code)];
        var wanted = typeof(FailureTexts).GetFields(BindingFlags.Static | BindingFlags.Public)
            .Select(static field => field.GetValue(null))
            .OfType<FailureTexts>();
        Assert.Equal(typeof(LobbyState).GetNestedTypes().Length, states.Length);
        string?[] terms =
        [
            .. notLetIn.Select(RoomNavigator.GetMessage), .. refused.Select(ErrorTexts.GetMessage),
            .. notLetIn.SelectMany(static code =>
                states.SelectMany(state => new[] { state.GetRefusalMessage(code, true),
                    state.GetRefusalMessage(code, false) })),
            .. wanted.SelectMany(static texts => new[] { texts.Refused, texts.AlreadyDone, texts.InsufficientBalance,
                texts.Changed }),
            .. new[] { "", EnterMatch.OutdatedMatchMessage,
                EnterMatch.JoinedOtherMatchMessage }.Select(LobbyState.Match.GetEndMessage)
        ];
        Assert.Equal([], terms.Where(static term => term is { Length: > 0 }).Distinct()
            .Where(term => test.App.Texts.FindAll(MenuManager.Key(term!)) is not { Count: > 0 } all
                || all.Contains("")));
    }
}

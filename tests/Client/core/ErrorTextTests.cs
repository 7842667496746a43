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
        new LobbyState.Search(MatchModeType.Matching, new("", [], "")), new LobbyState.Match(MatchModeType.Matching, "")
    ];

    /// <summary>
    /// Checks all reasons why the server refuses a request or doesn't let a player into a room. Such texts must not
    /// contain a value, because then their translation isn't found.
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
            .. notLetIn.Select(RoomNavigator.GetMessage),
            .. refused.Select(ErrorTexts.GetMessage),
            .. notLetIn.SelectMany(static code => states.Select(state => state.GetRefusalMessage(code, true))),
            .. notLetIn.SelectMany(static code => states.Select(state => state.GetRefusalMessage(code, false))),
            .. wanted.Select(static texts => texts.Refused),
            .. wanted.Select(static texts => texts.AlreadyDone),
            .. wanted.Select(static texts => texts.InsufficientBalance),
            .. wanted.Select(static texts => texts.Changed),
            LobbyState.Match.GetEndMessage(""),
            LobbyState.Match.GetEndMessage(EnterMatch.OutdatedMatchMessage),
            LobbyState.Match.GetEndMessage(EnterMatch.JoinedOtherMatchMessage)
        ];
        var untranslated = terms.Where(static term => term is { Length: > 0 }).Distinct()
            .Where(term => test.App.Texts.FindAll(MenuManager.GetLookupKey(term!)) is not { Count: > 0 } all
                || all.Contains(""));
        Assert.Equal([], untranslated);
    }
}

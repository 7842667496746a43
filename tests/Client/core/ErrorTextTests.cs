/*
 * Gathers the messages for refused requests and failed joins, and looks each one up in the
 * translations. Codes and texts are found by reflection, so newly declared ones are checked
 * without a change here; only the places are listed by hand, and an assertion guards that list.
 */
using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Sim;

namespace Velmora.Client.Tests.Core;

public sealed class ErrorTextTests
{
    /// <summary>
    /// Needs an instance of each LobbyPlace type nested in LobbyState, in the order reflection
    /// returns them. Team is listed once per mode, as its messages may depend on it.
    /// </summary>
    static readonly LobbyPlace[] places =
    [
        new LobbyState.Home(), new LobbyState.List(), new LobbyState.CustomRoom(MatchModeType.CreateRoom),
        new LobbyState.Team(MatchModeType.Matching, ""), new LobbyState.Team(MatchModeType.AIMatching, "")
    ];

    /// <summary>
    /// Checks the texts for all reasons why the server refuses a request or doesn't let a player into a room. These
    /// texts must not contain values such as a name, because then their translations aren't found.
    /// </summary>
    [Fact]
    public void Every_refusal_has_a_text_in_every_language()
    {
        using var test = new TestScene();
        int[] errorCodes = [.. typeof(CloudError).GetFields().Select(static code => (int)code.GetValue(null)!)];
        // A join can also fail with a general error code, so these are cast to JoinFailure
        // although the enum may have no name for them.
        JoinFailure[] joinFailures = [.. Enum.GetValues<JoinFailure>(),
            .. errorCodes.Select(static code => (JoinFailure)code)];
        var failureTexts = typeof(FailureTexts).GetFields(BindingFlags.Static | BindingFlags.Public)
            .Select(static field => field.GetValue(null))
            .OfType<FailureTexts>();
        Assert.Equal(typeof(LobbyState).GetNestedTypes().Where(static type => type.IsSubclassOf(typeof(LobbyPlace))),
            places.Select(static place => place.GetType()).Distinct());
        string?[] terms =
        [
            .. joinFailures.Select(RoomNavigator.GetMessage),
            .. errorCodes.Select(ErrorTexts.GetMessage),
            .. joinFailures.SelectMany(static code => places.Select(place => place.GetRefusalMessage(code))),
            .. failureTexts.Select(static texts => texts.Refused),
            .. failureTexts.Select(static texts => texts.AlreadyDone),
            .. failureTexts.Select(static texts => texts.InsufficientBalance),
            .. failureTexts.Select(static texts => texts.Changed),
            LobbyState.Match.GetEndMessage(""),
            LobbyState.Match.GetEndMessage(EnterMatch.OutdatedMatchMessage),
            LobbyState.Match.GetEndMessage(EnterMatch.JoinedOtherMatchMessage)
        ];
        // Null or empty means that there is no message to translate. A term fails if it isn't
        // found or if one of its translations is empty.
        var untranslatedTerms = terms.Where(static term => term is { Length: > 0 }).Distinct()
            .Where(term => test.App.Texts.FindAll(MenuManager.GetLookupKey(term!)) is not { Count: > 0 } translations
                || translations.Contains(""));
        Assert.Equal([], untranslatedTerms);
    }
}

using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>What only the server may do: it changes credit, and says whether this version may play.</summary>
public sealed partial class TapCloud
{
    const int MatchesBeforeJudging = 6;

    static readonly Own<TapCloud> own = new(static () => new());

    public static TapCloud Instance => own.Value;

    static UserManager Player => UserManager.Instance;

    public async Task<CloudResult?> VerifyVersion(string gameVersion, string appChannel)
    {
        try { return await Cloud.Connection.Ask(new VerifyVersion(gameVersion, appChannel)); }
        catch (CloudException refusal)
        {
            Cloud.Log(refusal);
            return null;
        }
    }

    /// <summary>The address of the picture that the player has in the store now; null: nobody knows.</summary>
    public async Task<string?> SyncTapUserProfile()
    {
        if (Player.TapAuthAccessToken == "" || Player.TapAuthMacKey == "") return null;
        var answer = await Cloud.OrNone(() => Run("SyncTapUserProfile", new TapProfileRequest(Player.TapAuthAccessToken, Player.TapAuthMacKey)));
        return answer.ValueKind == JsonValueKind.Object ? CloudJson.Read<TapProfile>(answer).data?.avatar : null;
    }

    public Task AccusationDeductsCreditScore(string roomName, string mode, AccusationPlayerInfo target, List<AccusationInfo> accusationInfos) => Judge(async () =>
    {
        var owner = new AccusationPlayerInfo { nickname = Player.UserName, userId = Player.ObjectId };
        Simulation.Log.Message("---:" + await Run("accusationDeductsCreditScore", new PlayerReport(owner, roomName, mode, target, accusationInfos)));
    });

    /// <summary>Testers and beginners judge nobody.</summary>
    static Task Judge(Func<Task> report) =>
        Player.isTestUsers || Player.totalField < MatchesBeforeJudging ? Task.CompletedTask : Cloud.Alone(report);

    static async Task<JsonElement> Run<T>(string function, T parameters) =>
        (await Cloud.Connection.Ask(new RunFunction(function, CloudJson.Write(parameters)))).GetProperty("result");
}

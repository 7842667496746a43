using System.Text.Json;

namespace Velmora.Server;

/// <summary>The named operations that players may not do themselves.</summary>
sealed class Functions(Records records, Ids ids, Edition edition, IPlatform? store)
{
    delegate Task<object> Function(string who, JsonElement parameters, Work work);

    public void Open(Desk desk)
    {
        var functions = new Dictionary<string, Function>
        {
            ["accusationDeductsCreditScore"] = new CreditScores(records, ids).Accuse
        };
        if (store != null) functions["SyncTapUserProfile"] = async (_, parameters, _) =>
        {
            var asked = CloudJson.Read<TapProfileRequest>(parameters);
            return new TapProfile(new(await store.FindAvatar(asked.accessToken, asked.macKey)));
        };
        desk.Changes<RunFunction, JsonElement>(async (who, run, work) =>
        {
            if (!functions.TryGetValue(run.Name, out var function)) throw new CloudException(Refused.NotFound, "there is no function " + run.Name);
            try { return CloudJson.Write(new Dictionary<string, object> { ["result"] = await function(who, run.Parameters, work) }); }
            catch (JsonException) { throw new CloudException(Refused.BadRequest, $"{run.Name} takes other parameters"); }
        });
        desk.Opens<VerifyVersion, CloudResult>((_, verify) => Task.FromResult(
            Version.TryParse(verify.Version, out var version) && version >= Version.Parse(edition.LeastVersion) ? new CloudResult(0, "") : new CloudResult(1, edition.TooOld)));
    }
}

namespace Velmora.Server;

/// <summary>The service that decides which client versions may play.</summary>
sealed class Versions(Edition edition, Lazy<Task<Sim.Content>> content)
{
    public void Open(Desk desk)
    {
        // A client with other rules would show another match than everybody else's, whatever version it reports.
        desk.Opens<VerifyVersion, CloudResult>(async (_, verify) =>
            Version.TryParse(verify.Version, out var version) && version >= Version.Parse(edition.LeastVersion)
                && verify.Rules == (await content.Value).Fingerprint
                ? new(0, "")
                : new(1, edition.TooOld, edition.UpdatePage));
    }
}

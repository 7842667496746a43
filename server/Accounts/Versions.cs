namespace Velmora.Server;

/// <summary>Which programs may come in.</summary>
sealed class Versions(Edition edition, Lazy<Task<Sim.Content>> content)
{
    public void Open(Desk desk)
    {
        // Whose rules are others sees matches that nobody else plays, whatever his version is called.
        desk.Opens<VerifyVersion, CloudResult>(async (_, verify) =>
            Version.TryParse(verify.Version, out var version) && version >= Version.Parse(edition.LeastVersion)
                && verify.Rules == (await content.Value).Fingerprint
                ? new(0, "")
                : new(1, edition.TooOld, edition.UpdatePage));
    }
}

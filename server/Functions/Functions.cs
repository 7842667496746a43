namespace Velmora.Server;

/// <summary>What players ask about their program, and about themselves at a store.</summary>
sealed class Functions(Edition edition, IPlatform? store, Lazy<Task<Sim.Content>> content)
{
    public void Open(Desk desk)
    {
        desk.Answers<AskStoreFace, string>(
            (_, ask) => store?.FindAvatar(ask.AccessToken, ask.MacKey) ?? throw new CloudException(Refused.NotAvailable, "no store is connected here"));
        // Whose rules are others sees matches that nobody else plays, whatever his version is called.
        desk.Opens<VerifyVersion, CloudResult>(async (_, verify) =>
            Version.TryParse(verify.Version, out var version) && version >= Version.Parse(edition.LeastVersion)
                && verify.Rules == (await content.Value).Fingerprint
                ? new(0, "")
                : new(1, edition.TooOld, edition.UpdatePage));
    }
}

namespace Velmora.Server;

/// <summary>What players ask about their program, and about themselves at a store.</summary>
sealed class Functions(Edition edition, IPlatform? store)
{
    public void Open(Desk desk)
    {
        desk.Answers<AskStoreFace, string>((_, ask) => store?.FindAvatar(ask.AccessToken, ask.MacKey) ?? throw new CloudException(Refused.NotAvailable, "no store is connected here"));
        desk.Opens<VerifyVersion, CloudResult>((_, verify) => Task.FromResult(
            Version.TryParse(verify.Version, out var version) && version >= Version.Parse(edition.LeastVersion)
                ? new CloudResult(0, "")
                : new CloudResult(1, edition.TooOld, edition.UpdatePage)));
    }
}

namespace Velmora.Server;

/// <summary>A store, publisher or social service that vouches for its users.</summary>
interface IPlatform
{
    /// <summary>Who brings this proof; an error when it isn't good.</summary>
    Task<PlatformUser> Verify(Dictionary<string, string> proof);
}

sealed record PlatformUser(string Id, string Nickname, string Avatar);

/// <summary>
/// Stands in for every platform while the game is tried out: it believes whatever name it is told, so the same name is the
/// same account on every device.
/// </summary>
sealed class LocalPlatform : IPlatform
{
    public Task<PlatformUser> Verify(Dictionary<string, string> proof) =>
        proof.GetValueOrDefault("name") is { Length: > 0 and <= Limits.Nickname } name && proof.GetValueOrDefault("avatar", "").Length <= Limits.Avatar ? Task.FromResult(new PlatformUser(name, name, proof.GetValueOrDefault("avatar", "")))
        : throw new CloudException(Refused.BadRequest, "a name is missing");
}

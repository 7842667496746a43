namespace Velmora.Server;

/// <summary>The service that decides which client versions may play.</summary>
sealed class VersionService(Edition edition, Lazy<Task<Sim.Content>> content)
{
    public void RegisterHandlers(RequestDispatcher dispatcher)
    {
        // The client needs the server's match rules, too. With other rules, it would show a different match than the
        // other players see.
        dispatcher.HandleAnonymous<VerifyVersion, CloudResult>(async (_, request) =>
        {
            bool isCurrent = Version.TryParse(request.Version, out var version)
                && version >= Version.Parse(edition.LeastVersion)
                && request.Rules == (await content.Value).Fingerprint;
            if (isCurrent) return new(0, "");
            return version > typeof(VersionService).Assembly.GetName().Version
                ? new(CloudResult.ServerOutdated, "这个服务器比你的游戏旧，请它的主人更新")
                : new(1, edition.TooOld, edition.UpdatePage);
        });
    }
}

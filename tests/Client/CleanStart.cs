using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Running;
using Xunit.Abstractions;
using Xunit.Sdk;

namespace Velmora.Client.Tests;

/// <summary>
/// Runs each test like a new client, with a <see cref="GameInstance"/> of its own. Work that a test leaves
/// unfinished waits for its <see cref="Loop"/> and ends with it.
/// </summary>
public sealed class CleanStart(IMessageSink sink) : Watched(sink)
{
    static readonly PerGame<MainLoop> current = new(static () => new());

    /// <summary>The main loop of the running test, which delivers the answers to its requests.</summary>
    public static MainLoop Loop => current.Value;

    protected override Task<RunSummary> Run(Func<Task<RunSummary>> test) =>
        Task.Factory.StartNew(() => MainLoop.Run(async () =>
    {
        GameInstance.StartNew();
        current.Value = MainLoop.Install();
        GameScene.Next = static () => new MainMenu();
        return await test();
    }), TaskCreationOptions.LongRunning);
}

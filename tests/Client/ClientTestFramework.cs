using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Running;
using Xunit.Abstractions;
using Xunit.Sdk;

namespace Velmora.Client.Tests;

/// <summary>
/// Runs each test in a new client, with its own <see cref="GameInstance"/>. Callbacks that a test has queued in its
/// <see cref="Loop"/> are dropped when the test ends.
/// </summary>
public sealed class ClientTestFramework(IMessageSink sink) : Watched(sink)
{
    static readonly PerGame<MainLoop> currentLoop = new(static () => new());

    /// <summary>The main loop of the current test. It delivers the responses to the requests of that test.</summary>
    public static MainLoop Loop => currentLoop.Value;

    protected override Task<RunSummary> Run(Func<Task<RunSummary>> test) =>
        Task.Factory.StartNew(() => MainLoop.Run(async () =>
    {
        GameInstance.StartNew();
        currentLoop.Value = MainLoop.Install();
        GameScene.CreateNextScene = static () => new MainMenu();
        return await test();
    }), TaskCreationOptions.LongRunning);
}

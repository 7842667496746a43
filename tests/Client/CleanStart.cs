using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Running;
using Xunit.Abstractions;
using Xunit.Sdk;

namespace Velmora.Client.Tests;

/// <summary>
/// Each test begins as the program does, with a game of its own. What it leaves under way waits for its <see cref="Loop"/>,
/// which ends with it.
/// </summary>
public sealed class CleanStart(IMessageSink sink) : Watched(sink)
{
    static readonly PerGame<MainLoop> own = new(static () => new());

    /// <summary>The running test's: brings the answers of what it has asked.</summary>
    public static MainLoop Loop => own.Value;

    protected override Task<RunSummary> Run(Func<Task<RunSummary>> test) => Task.Factory.StartNew(() => MainLoop.Run(async () =>
    {
        Game.Begin();
        own.Value = MainLoop.Install();
        GameScene.Next = static () => new MainMenu();
        return await test();
    }), TaskCreationOptions.LongRunning);
}

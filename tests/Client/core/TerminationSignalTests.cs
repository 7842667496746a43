using System.Diagnostics;

namespace Velmora.Client.Tests.Core;

public sealed class TerminationSignalTests
{
    /// <summary>This client runs its own server, whose framework would by default handle the signal itself.</summary>
    [Fact]
    public async Task Termination_signal_closes_the_client_normally()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        string script = Path.Combine(folder.FullName, "script");
        string build = Path.GetFileName(AppContext.BaseDirectory.TrimEnd('/'));
        File.WriteAllText(script,
            "0 wait startButton\n+0 tap startButton\n+0 wait creditScoreTxt\n+0 print home\n+1000000 end\n");
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "..", "..", "Client", build,
            "velmora-client"), ["--script", script])
            { RedirectStandardOutput = true };
        (start.Environment["SDL_VIDEODRIVER"], start.Environment["ALSOFT_DRIVERS"],
            start.Environment["XDG_CONFIG_HOME"]) =
            ("offscreen", "null", folder.FullName);
        using var game = Process.Start(start)!;
        try
        {
            Assert.Equal("home", await Wait.For(game.StandardOutput.ReadLineAsync()));
            using var kill = Process.Start("kill", [$"{game.Id}"]);
            await Wait.For(game.WaitForExitAsync());
            Assert.Equal(0, game.ExitCode);
        }
        finally
        {
            game.Kill();
            game.WaitForExit();
            folder.Delete(true);
        }
    }
}

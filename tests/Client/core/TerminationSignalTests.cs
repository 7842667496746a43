/*
 * Starts the built client as a process of its own, waits until its script prints "home", sends a
 * termination signal and expects exit code 0. The environment variables let it run without a
 * screen or sound device and keep its settings in a temporary folder.
 */
using System.Diagnostics;

namespace Velmora.Client.Tests.Core;

public sealed class TerminationSignalTests
{
    /// <summary>
    /// The client contains a server. By default, the server's framework would handle the signal, not the client.
    /// </summary>
    [Fact]
    public async Task Termination_signal_closes_the_client_normally()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        string script = Path.Combine(folder.FullName, "script");
        // The client is taken from the output folder with the same name as that of the tests.
        // Without TrimEnd, GetFileName would return an empty string.
        string build = Path.GetFileName(AppContext.BaseDirectory.TrimEnd('/'));
        // The long delay before "end" leaves it to the signal to close the client.
        File.WriteAllText(script,
            "0 wait startButton\n+0 tap startButton\n+0 wait creditScoreTxt\n+0 print home\n+1000000 end\n");
        string program = Path.Combine(AppContext.BaseDirectory, "..", "..", "Client", build, "velmora-client");
        var start = new ProcessStartInfo(program, ["--script", script]) { RedirectStandardOutput = true };
        start.Environment["SDL_VIDEODRIVER"] = "offscreen";
        start.Environment["ALSOFT_DRIVERS"] = "null";
        start.Environment["XDG_CONFIG_HOME"] = folder.FullName;
        using var client = Process.Start(start)!;
        try
        {
            string? output = await Wait.For(client.StandardOutput.ReadLineAsync());
            Assert.Equal("home", output);
            // Without an option, kill sends SIGTERM.
            using var kill = Process.Start("kill", [$"{client.Id}"]);
            await Wait.For(client.WaitForExitAsync());
            Assert.Equal(0, client.ExitCode);
        }
        finally
        {
            // Ends the client if an assertion failed before it closed. Waiting for it keeps the
            // folder in place until the process is gone.
            client.Kill();
            client.WaitForExit();
            folder.Delete(true);
        }
    }
}

/*
 * Starts the real server program with one faulty settings file, or one that names an unreachable
 * database, and checks how it refuses. Each case writes its file to a temporary configuration
 * folder, runs the program with the given arguments, and reads its error output up to the end. The
 * program must exit with code 2 and print a single line that contains the expected message.
 */
using System.Diagnostics;

namespace Velmora.Server.Tests;

/// <summary>The server and its commands read the operator's settings outside the program's folder.</summary>
public sealed class SettingsTests
{
    [Theory]
    [InlineData("server.conf", "VELMORA_DATABASE=\"/nowhere/cats.db\"", "status",
        "there is no database /nowhere/cats.db")]
    [InlineData("server.conf", "VELMORA_DATABASE=Host=127.0.0.1;Port=1;Username=cats;Password=\"me;ow\"", "status",
        "The database cats at 127.0.0.1:1 can't")]
    [InlineData("server.conf", "VELMORA_DATABASE=/nowhere/cats.db", "status --database /nowhere/mice.db",
        "there is no database /nowhere/mice.db")]
    [InlineData("server.conf", "# mine\n\nVELMORA_DATABSE=cats.db", "status",
        "server.conf:3: unknown setting VELMORA_DATABSE")]
    [InlineData("server.conf", "VELMORA_PORT=many", "status", "--port needs a whole number")]
    [InlineData("edition.json", "{\n \"UpdatePage\": \"\",\n \"Sever\": \"192.168.1.5\" }",
        "--port 0 --database cats.db", "edition.json:3: unknown setting Sever")]
    [InlineData("edition.json", "{ \"Server\": \"192.168.1.5\" ", "--port 0 --database cats.db", "edition.json:1: ")]
    [InlineData("edition.json", "{ \"Rooms\": { \"PlayerTtl\": 30000 } }", "--port 0 --database /dev/null/cats.db",
        "/dev/null")]
    public async Task Settings_files_are_read_and_mistakes_reported_in_one_line(string file, string text,
        string arguments, string message)
    {
        string home = Directory.CreateTempSubdirectory("velmora").FullName;
        string settings = Directory.CreateDirectory(Path.Combine(home, "velmora")).FullName;
        File.WriteAllText(Path.Combine(settings, file), text);
        // XDG_CONFIG_HOME points to the parent of the velmora folder, where the file has just been
        // written.
        var start = new ProcessStartInfo(Path.Combine(AppContext.BaseDirectory, "velmora-server"), arguments.Split(' '))
        {
            WorkingDirectory = home, RedirectStandardError = true, Environment = { ["XDG_CONFIG_HOME"] = home }
        };
        // A value inherited from the test run could otherwise hide the one in the file.
        start.Environment.Remove("VELMORA_DATABASE");
        using var server = Process.Start(start)!;
        string output;
        try
        {
            // The output ends only when the program closes it, so a server that starts by mistake
            // would keep this waiting.
            output = await Wait.For(server.StandardError.ReadToEndAsync(), "the server refuses to start");
            await Wait.For(server.WaitForExitAsync());
        }
        finally { server.Kill(); }
        Directory.Delete(home, true);
        Assert.Equal(2, server.ExitCode);
        // Without TrimEnd the final line break would yield a second, empty element, and Single
        // would fail.
        Assert.Contains(message, Assert.Single(output.TrimEnd().Split('\n')));
    }
}

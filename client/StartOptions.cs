/*
 * Turns the command-line arguments into one record of plain texts, from which Program decides what
 * to open. Null means that an option wasn't given. Size, language and mode are only checked when
 * Program uses them, so a bad value fails there and not here.
 */
namespace Velmora.Client;

/// <summary>The command-line options of the client.</summary>
sealed record StartOptions(string? Gallery, string? State, string? ShotFile, string ShotDelay, string? Script,
    string? Size, string? Lang, string? Mode, string? Server, string? PreparedArtFolder)
{
    public static StartOptions Read(string[] args)
    {
        var options = new CommandLineOptions(args);
        // Only the delay has a fallback here, because Program puts it into a script line: --shot
        // a.png alone gives "0.5 shot a.png".
        var start = new StartOptions(
            Gallery: options.GetText("gallery",
                "screen to open alone with sample data, or a look such as dianmao or fx/claw"),
            State: options.GetText("state", "state of that screen"),
            ShotFile: options.GetText("shot", "file for a screenshot; the client exits after saving it"),
            ShotDelay: options.GetText("at", "seconds before the screenshot; 0.5 by default") ?? "0.5",
            Script: options.GetText("script", "file with a script to play"),
            Size: options.GetText("size", "resolution, such as 1920x1080"),
            Lang: options.GetText("lang", "language, such as es; by default your last choice or the system's language"),
            Mode: options.GetText("mode", "mode of a match to start at once with bots, such as AIMatching"),
            Server: options.GetText("server", "address of the server, such as 192.168.1.5; "
                + "by default the edition's server, or one inside the client"),
            PreparedArtFolder: options.GetText("prepare", "folder for the parsed drawings; used by the build"));
        // Must follow all GetText calls, since only they tell the parser which names exist.
        options.RejectUnknown();
        return start;
    }
}

namespace Velmora.Client;

/// <summary>With what the game was started.</summary>
sealed record StartOptions(string? Gallery, string? State, string? Shot, string At, string? Script,
    string? Size, string? Lang, string? Mode, string? Server, string? Prepare)
{
    public static StartOptions Read(string[] args)
    {
        var options = new Options(args);
        var start = new StartOptions(
            Gallery: options.Text("gallery", "opens one screen, or one look as dianmao or fx/claw, alone with sample data"),
            State: options.Text("state", "another face of that screen"),
            Shot: options.Text("shot", "saves a picture in this file, and ends"),
            At: options.Text("at", "after so many seconds; 0.5 unless you say otherwise") ?? "0.5",
            Script: options.Text("script", "plays a run from this file"),
            Size: options.Text("size", "draws in that size, as 1920x1080"),
            Lang: options.Text("lang", "speaks another language than the system, as es"),
            Mode: options.Text("mode", "starts a match of that mode at once, with bots"),
            Server: options.Text("server", "plays at the server with this address instead of one of its own"),
            Prepare: options.Text("prepare", "only gets the drawings ready in this folder, as the build does"));
        options.End();
        return start;
    }
}

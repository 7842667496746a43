namespace Velmora.Server;

/// <summary>What is written into the log: short, and on one line. Players' words may stand in it, and look like the server's.</summary>
static class LogLine
{
    const int Longest = 1000;

    public static string Of(string text) => string.Create(Math.Min(text.Length, Longest), text, static (line, text) =>
    {
        for (int i = 0; i < line.Length; i++) line[i] = char.IsControl(text[i]) || text[i] is '\u2028' or '\u2029' ? ' ' : text[i];
    });
}

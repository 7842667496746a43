using System.Globalization;

namespace Velmora.Tools.Sound;

/// <summary>Converts between names of notes and frequencies: "F#4" is 369.99 Hz, and a plain number is in Hz.</summary>
static class Pitch
{
    const string Letters = "C D EF G A B";

    /// <summary>Returns the MIDI number of a note: 60 for "C4".</summary>
    public static int Midi(string name)
    {
        int step = Letters.IndexOf(name[0]);
        if (step < 0 || name[0] == ' ') throw new FormatException($"'{name}' isn't a note");
        string rest = name[1..];
        if (rest.StartsWith('#'))
        {
            step++;
            rest = rest[1..];
        }
        else if (rest.StartsWith('b'))
        {
            step--;
            rest = rest[1..];
        }
        return 12 * (int.Parse(rest, CultureInfo.InvariantCulture) + 1) + step;
    }

    /// <summary>Returns the frequency of a MIDI number.</summary>
    public static double Hz(double midi) => 440 * Math.Pow(2, (midi - 69) / 12);

    public static double Parse(string text) =>
        char.IsDigit(text[0]) || text[0] == '.' ? ParseNumber(text) : Hz(Midi(text));

    public static double ParseNumber(string text) => double.Parse(text, CultureInfo.InvariantCulture);

    /// <summary>Returns the factor by which the frequency rises over some semitones.</summary>
    public static double Semitones(double steps) => Math.Pow(2, steps / 12);
}

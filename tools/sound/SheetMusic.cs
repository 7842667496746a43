using System.Text.RegularExpressions;

namespace Velmora.Tools.Sound;

/// <summary>A chord such as "Am7", "D7" or "G/D". The tones are pitch classes, beginning with the root.</summary>
sealed record Chord(string Name, int[] Tones, int Bass)
{
    static readonly Dictionary<string, int[]> Kinds = new()
    {
        [""] = [0, 4, 7], ["m"] = [0, 3, 7], ["7"] = [0, 4, 7, 10], ["m7"] = [0, 3, 7, 10], ["maj7"] = [0, 4, 7, 11],
        ["6"] = [0, 4, 7, 9], ["m6"] = [0, 3, 7, 9], ["m7b5"] = [0, 3, 6, 10], ["sus"] = [0, 5, 7],
        ["add9"] = [0, 4, 7, 2],
    };

    public static Chord Parse(string name)
    {
        var m = Regex.Match(name, @"^([A-G][#b]?)([^/]*)(?:/([A-G][#b]?))?$");
        if (!m.Success || !Kinds.TryGetValue(m.Groups[2].Value, out int[]? kind))
            throw new FormatException($"'{name}' isn't a chord");
        int root = Pitch.Midi(m.Groups[1].Value + "4") % 12;
        int bass = m.Groups[3].Success ? Pitch.Midi(m.Groups[3].Value + "4") % 12 : root;
        return new(name, [.. kind.Select(k => (root + k) % 12)], bass);
    }

    /// <summary>
    /// Returns a tone of the chord at or above the lowest note. 0 is the root; numbers after the last tone continue an
    /// octave higher.
    /// </summary>
    public int Tone(int n, int low)
    {
        int root = low + ((Tones[0] - low) % 12 + 12) % 12;
        return root + (Tones[n % Tones.Length] - Tones[0] + 12) % 12 + 12 * (n / Tones.Length);
    }
}

/// <summary>A part of a tune: its instrument, volume, position and effects, and the mixes that it belongs to.</summary>
sealed record Part(string Name, string Instrument, double Gain, double Pan, double Room, double Ring, double Bright,
    int Low, string Layer);

/// <summary>
/// A note to play. Steps are eighths from the beginning of the tune. For drums, the MIDI number sets the tuning.
/// </summary>
readonly record struct TuneNote(Part Part, double Step, double Length, int Midi, double Force);

/// <summary>
/// A tune from a text file: parts, sections with chords and lines, and the order of the sections. A line contains notes
/// ("G5:3 E5 -:2 |", with lengths in eighths), or one character per step for parts that follow the chords.
/// </summary>
sealed class SheetMusic
{
    public double Tempo { get; private set; } = 100;
    public double Swing { get; private set; } = .5;
    public int Bars { get; private set; }
    /// <summary>The mixes to create, each with the additional layer of parts that it contains.</summary>
    public List<(string Name, string Layer)> Mixes { get; } = [];
    public List<TuneNote> Notes { get; } = [];
    /// <summary>The chords, two for each bar.</summary>
    public List<Chord> Chords { get; } = [];

    public SheetMusic(string file)
    {
        var parts = new Dictionary<string, Part>();
        var sections = new Dictionary<string, List<(string Name, string Text, string Location)>>();
        string[] form = [];
        List<(string, string, string)>? section = null;
        int number = 0;
        foreach (string rawLine in File.ReadLines(file))
        {
            number++;
            string line = Regex.Replace(rawLine, @"(^|\s)# .*", "").Trim();
            if (line.Length == 0) continue;
            string location = $"{Path.GetFileName(file)}:{number}";
            string[] words = line.Split(' ', StringSplitOptions.RemoveEmptyEntries);
            if (line[0] == '[')
            {
                section = [];
                sections[line.Trim('[', ']')] = section;
            }
            else if (section != null) section.Add((words[0], line[words[0].Length..].Trim(), location));
            else if (words[0] == "tempo") Tempo = Pitch.ParseNumber(words[1]);
            else if (words[0] == "swing") Swing = Pitch.ParseNumber(words[1]);
            else if (words[0] == "form") form = words[1..];
            else if (words[0] == "mix") Mixes.Add((words[1], words.ElementAtOrDefault(2) ?? ""));
            else if (words[0] == "part")
            {
                var o = words.Skip(3).Select(w => w.Split('=')).ToDictionary(p => p[0], p => p[1]);
                double GetOption(string key, double defaultValue) =>
                    o.TryGetValue(key, out string? v) ? Pitch.ParseNumber(v) : defaultValue;
                int low = Pitch.Midi(o.GetValueOrDefault("low", "C4"));
                parts[words[1]] = new(words[1], words[2], GetOption("gain", 1), GetOption("pan", 0),
                    GetOption("room", .2), GetOption("ring", .8),
                    GetOption("bright", 1), low, o.GetValueOrDefault("only", ""));
            }
            else throw new FormatException($"{location}: unknown word '{words[0]}'");
        }
        foreach (string name in form)
        {
            var lines = sections[name];
            string[] bars = lines.First(l => l.Name == "chords").Text.Split('|', StringSplitOptions.TrimEntries);
            foreach (string bar in bars)
            {
                var barChords = bar.Split(' ').Select(Chord.Parse).ToArray();
                Chords.Add(barChords[0]);
                Chords.Add(barChords[^1]);
            }
            foreach (var (part, text, location) in lines.Where(l => l.Name != "chords"))
            {
                try
                {
                    var partBars = text.Split('|', StringSplitOptions.TrimEntries).SelectMany(RepeatBar);
                    Add(parts[part], [.. partBars], bars.Length);
                }
                catch (Exception e) when (e is FormatException or KeyNotFoundException)
                {
                    throw new FormatException($"{location}: {e.Message}");
                }
            }
            Bars += bars.Length;
        }
    }

    /// <summary>Repeats a bar: "x...x... *3" stands for three bars.</summary>
    static IEnumerable<string> RepeatBar(string bar)
    {
        int star = bar.IndexOf('*');
        return star < 0 ? [bar] : Enumerable.Repeat(bar[..star].Trim(), int.Parse(bar[(star + 1)..]));
    }

    void Add(Part part, string[] bars, int count)
    {
        for (int bar = 0; bar < count; bar++)
        {
            string text = bars[bar % bars.Length];
            double start = (Bars + bar) * 8.0;
            if (text.Contains(' ') || text.Contains(':')) ReadLine(part, text, start, bar);
            else ReadPattern(part, text, start);
        }
    }

    void ReadLine(Part part, string text, double start, int bar)
    {
        double position = 0;
        foreach (string word in text.Split(' ', StringSplitOptions.RemoveEmptyEntries))
        {
            string[] pair = word.Split(':');
            double length = pair.Length > 1 ? Pitch.ParseNumber(pair[1]) : 1;
            if (pair[0] != "-")
            {
                // accents the beat and high notes, as a singer does
                double accent = Accent(position, offBeatAccent: .8);
                foreach (int midi in pair[0].Split('+').Select(Pitch.Midi))
                    Notes.Add(new(part, start + position, length, midi, accent * (1 + (midi - 76) * .012)));
            }
            position += length;
        }
        if (Math.Abs(position - 8) > 1e-9)
            throw new FormatException($"bar {bar + 1} has {position} eighths instead of 8");
    }

    /// <summary>Returns how strongly a note is played, by its place in the bar.</summary>
    /// <param name="position">eighths from the beginning of the bar</param>
    /// <param name="offBeatAccent">for notes off the beat</param>
    static double Accent(double position, double offBeatAccent)
    {
        if (position % 4 == 0) return 1;
        return position % 2 == 0 ? .9 : offBeatAccent;
    }

    /// <summary>
    /// Adds the notes of a bar. Digits are tones of the chord, b is its bass, and x plays all of it. For drums, X, x
    /// and o are loud, normal and soft.
    /// </summary>
    void ReadPattern(Part part, string text, double start)
    {
        double unit = 8.0 / text.Length;
        for (int i = 0; i < text.Length; i++)
        {
            if (text[i] == '.') continue;
            double step = start + i * unit;
            var chord = Chords[(int)(step / 4)];
            int span = text[(i + 1)..].TakeWhile(c => c == '.').Count() + 1;
            double force = Accent(i * unit, offBeatAccent: .75);
            double length = span * unit;
            if (part.Instrument is "wood" or "brush" or "drum" or "pan" or "air")
            {
                double hit = text[i] switch
                {
                    'X' => 1.25,
                    'x' => .9,
                    'o' => .5,
                    _ => throw new FormatException($"drums only have X, x and o, not '{text[i]}'"),
                };
                Notes.Add(new(part, step, length, part.Low, hit));
            }
            else if (text[i] is 'x' or 'o')
            {
                double strum = force * (text[i] == 'o' ? .6 : 1);
                for (int tone = 0; tone < chord.Tones.Length; tone++)
                {
                    int midi = MoveToOctave(chord.Tone(tone, part.Low), part.Low);
                    Notes.Add(new(part, step + tone * .045, length, midi, strum));
                }
            }
            else if (text[i] == 'b')
            {
                int bass = part.Low + ((chord.Bass - part.Low) % 12 + 12) % 12;
                Notes.Add(new(part, step, length, bass, force));
            }
            else if (char.IsDigit(text[i]))
                Notes.Add(new(part, step, length, chord.Tone(text[i] - '1', part.Low), force));
            else throw new FormatException($"unknown character '{text[i]}' in a pattern");
        }
    }

    /// <summary>
    /// Keeps the notes of a strummed chord within one octave, so that they move little from chord to chord.
    /// </summary>
    static int MoveToOctave(int midi, int low) => low + (midi - low) % 12;
}

using System.Text.RegularExpressions;

namespace Velmora.Tools.Sound;

/// <summary>A sound of a recipe file: its name and folder, its loudness, and how it is made.</summary>
sealed record Recipe(string Name, double Level, CatVoice Voice, string[] Layers, string Location)
{
    /// <summary>Loudness of a hero's sounds. Sounds that aren't listed have the loudness of their group.</summary>
    static readonly Dictionary<string, double> heroLevels = new()
    {
        ["attack"] = -26, ["attack_strengthen"] = -25, ["skill_1"] = -23, ["skill_2"] = -23, ["skill_3"] = -21,
        ["skill_1_press"] = -27, ["skill_2_press"] = -27, ["skill_3_press"] = -27, ["skill_1_hold"] = -30,
        ["aim"] = -26,
        ["death"] = -22, ["press"] = -24, ["kill"] = -22, ["idle"] = -25,
        ["sparks"] = -27,                                               // one for each ember
    };

    static readonly CatVoice DefaultVoice = new(600, 1, .1, .08, .5);

    /// <summary>
    /// Reads a recipe file. "[folder loudness]" begins a group, "voice" sets the cat's voice for the lines below, and
    /// every other line has the form "name layer; layer; …". Indented lines continue the line above.
    /// </summary>
    /// <param name="hero">the hero that the sounds belong to; null for common sounds</param>
    public static List<Recipe> Read(string file, string? hero = null)
    {
        var recipes = new List<Recipe>();
        string folder = hero == null ? "" : "heroes/" + hero;
        double groupLevel = -24;
        var voice = DefaultVoice;
        int number = 0;
        foreach (string rawLine in File.ReadLines(file))
        {
            number++;
            string location = $"{Path.GetFileName(file)}:{number}";
            string line = Regex.Replace(rawLine, @"(^|\s)# .*", "").TrimEnd();
            if (line.Length == 0) continue;
            try
            {
                string[] words = line.Split(' ', StringSplitOptions.RemoveEmptyEntries);
                if (line[0] == '[')
                {
                    words = line.Trim('[', ']').Split(' ');
                    folder = words[0];
                    if (words.Length > 1) groupLevel = Pitch.ParseNumber(words[1]);
                }
                else if (words[0] == "voice")
                {
                    var option = ParseOptions(words);
                    voice = new(option("pitch", 600), option("size", 1), option("rough", .1), option("breath", .08),
                        option("vib", .5));
                }
                else if (line[0] == ' ')
                    recipes[^1] = recipes[^1] with { Layers = [.. recipes[^1].Layers, .. Split(line)] };
                else
                {
                    double level = hero == null ? groupLevel : heroLevels.GetValueOrDefault(words[0], groupLevel);
                    recipes.Add(new($"{folder}/{words[0]}", level, voice, Split(line[words[0].Length..]), location));
                }
            }
            catch (Exception e) when (e is FormatException or IndexOutOfRangeException)
            {
                throw new FormatException($"{location}: {e.Message}");
            }
        }
        return recipes;
    }

    static string[] Split(string layers) =>
        layers.Split(';', StringSplitOptions.RemoveEmptyEntries | StringSplitOptions.TrimEntries);

    static Func<string, double, double> ParseOptions(IEnumerable<string> words)
    {
        var values = words.Where(w => w.Contains('=')).Select(w => w.Split('=')).Where(p => p[0] != "by")
            .ToDictionary(p => p[0], p => Pitch.ParseNumber(p[1]));
        return (name, defaultValue) => values.GetValueOrDefault(name, defaultValue);
    }

    /// <summary>Creates the finished sound, with its echo and loudness.</summary>
    public Audio Render() => Mastering.Finish(MixLayers(), Level);

    /// <summary>Plays all layers into one channel, and adds the echo.</summary>
    public double[] MixLayers()
    {
        double[] dry = new double[Audio.Rate * 8];
        double room = .12;
        // The same in every process, unlike string.GetHashCode.
        int seed = Name.Aggregate(17, (h, c) => h * 31 + c);
        foreach (string layer in Layers)
            try
            {
                if (layer.StartsWith("room ")) room = Pitch.ParseNumber(layer[5..]);
                else
                {
                    Play(dry, layer, seed);
                    seed++;
                }
            }
            catch (Exception e) when (e is FormatException or KeyNotFoundException or IndexOutOfRangeException)
            {
                throw new FormatException($"{Location}: '{layer}': {e.Message}");
            }
        if (room > 0)
        {
            double[] wet = Echo.Of(dry, .35 + room);
            for (int i = 0; i < dry.Length; i++) dry[i] += wet[i] * room * 2.2;
        }
        return dry;
    }

    /// <summary>
    /// Plays a layer of the form "@time instrument pitch length gain option=value". The pitch
    /// can be C5, 800, C5>G5, C5+E5, or C5,E5,G5 with step=.08.
    /// </summary>
    void Play(double[] output, string layer, int seed)
    {
        var words = layer.Split(' ', StringSplitOptions.RemoveEmptyEntries).ToList();
        double startTime = 0;
        if (words[0][0] == '@')
        {
            startTime = Pitch.ParseNumber(words[0][1..]);
            words.RemoveAt(0);
        }
        string[] arguments = words.Where(w => !w.Contains('=')).ToArray();
        var option = ParseOptions(words);
        double length = Pitch.ParseNumber(arguments[2]);
        double gain = arguments.Length > 3 ? Pitch.ParseNumber(arguments[3]) : 1;
        if (arguments[0] == "cat")
        {
            double[] tune = words.FirstOrDefault(w => w.StartsWith("by="))?[3..].Split(',').Select(Pitch.ParseNumber)
                .ToArray()
                ?? [0, 3, -2];
            var voice = Voice with { Size = option("size", Voice.Size), Rough = option("rough", Voice.Rough) };
            voice.Sing(output, new(startTime, 0, 0, length, gain, option, seed), arguments[1], tune);
            return;
        }
        var play = Instruments.All.TryGetValue(arguments[0], out var instrument) ? instrument
            : throw new FormatException("unknown instrument");
        double step = option("step", .08);
        double up = option("up", 0);
        double repetitions = option("n", 1);
        double fade = option("fade", 1);
        string[] notes = arguments[1].Split(',');
        for (int round = 0, i = 0; round < repetitions; round++)
            foreach (string chord in notes)
            {
                foreach (string glide in chord.Split('+'))
                {
                    double[] frequencies = glide.Split('>').Select(p => Pitch.Parse(p) * Pitch.Semitones(up * round))
                        .ToArray();
                    play(output, new(startTime + i * step, frequencies[0], frequencies[^1], length,
                        gain * Math.Pow(fade, i), option, seed * 131 + i));
                }
                i++;
            }
    }
}

using System.Diagnostics;
using System.Globalization;
using Velmora.Screen.Nodes;

namespace Velmora.Screen.Window;

/// <summary>
/// Plays a script from a text file: touches, keys, screenshots. Each line begins with a time in seconds since the
/// start, or since the previous line if it is written "+1.5". Then comes a command. A position is written "x,y", in
/// canvas units (1920 x 1080) from the upper left corner. The ID of a widget means its middle, and "id+x,y" a point
/// relative to its middle. "#" begins a comment. Time runs in steps of 1/60 s, however slow the machine is.
/// <code>
/// 0.5  tap shopBtn              # presses and lifts a finger; fails if another widget covers this one
/// 1    down 1 Skill0            # finger 1 goes down, then moves for 0.2 s, then lifts
/// +0.1 move 1 1500,700 0.2
/// +0.3 up 1
/// 1.5  wait agree               # pauses the script, but not the game, until the widget is visible
/// 1.5  wait !agree              # pauses the script until the widget isn't visible
/// 1.5  wait agree 20            # fails after 20 seconds; the default is five minutes
/// 2    key Space 0.3            # held for 0.3 s; the default is one frame
/// 2.5  type 喵
/// 3    shot /tmp/hud.png
/// 3    size 1024,768            # resizes the window, as a player does who drags its corner
/// 3    print now the shop       # "{id}" is replaced by the text of that widget
/// 3    trace on                 # from here on, the game prints what it does
/// 4    pictures off             # runs without drawing, which is much faster, until "pictures on" or a shot
/// 60   speed                    # prints the frame rate, the time per frame and the longest one since the last "speed"
/// 60   time tap shopBtn         # runs the command after "time", and prints the time until its result is drawn
/// 60   pace on                  # until "pace off", the game runs as fast as for a player
/// 60   clock                    # each later "clock NAME" prints the seconds since this line
/// 61   end
/// </code>
/// </summary>
public sealed class ScriptPlayer
{
    /// <summary>Default timeout of "wait" in seconds. It is long, because the machine may be busy.</summary>
    const float DefaultTimeout = 300;

    readonly record struct Line(double Time, string Command, string[] Arguments, int Number);
    readonly record struct Drag(int Id, Vector2 From, Vector2 To, double Start, double End);

    readonly List<Line> lines = [];
    readonly List<Drag> drags = [];
    readonly List<(Key Key, double Until)> keys = [];
    readonly Dictionary<int, Vector2> fingers = [];
    readonly Stopwatch clock = Stopwatch.StartNew();
    readonly string file;
    readonly Stopwatch waitTime = new();
    int nextLine, frameCount;
    long allocatedBytes;
    TimeSpan cpuTime, maxFrameTime, lastFrame;
    double time;
    bool isDrawingOff;
    long clockStart;
    (string Command, long Start)? timedCommand;

    /// <summary>Commands that other parts of the game add. They get the words after the command.</summary>
    public Dictionary<string, Action<string[]>> Commands { get; } = [];

    public ScriptPlayer(string file, IEnumerable<string> text)
    {
        this.file = file;
        double lineTime = 0;
        int number = 0;
        foreach (var line in text)
        {
            number++;
            var words = line.Split('#')[0].Split((char[]?)null, StringSplitOptions.RemoveEmptyEntries);
            if (words.Length == 0) continue;
            if (words.Length < 2
                || !double.TryParse(words[0], NumberStyles.Float, CultureInfo.InvariantCulture, out double seconds))
                throw new FormatException($"{file}, line {number}: write a time, then what to do: \"{line.Trim()}\"");
            lineTime = words[0][0] == '+' ? lineTime + seconds : seconds;
            lines.Add(new(lineTime, words[1], words[2..], number));
        }
        lines.Sort(static (a, b) => a.Time != b.Time ? a.Time.CompareTo(b.Time) : a.Number - b.Number);
    }

    public static ScriptPlayer Read(string file) => new(file, File.ReadAllLines(file));

    /// <summary>The file to which the next rendered frame is saved.</summary>
    public string? ScreenshotFile { get; internal set; }

    /// <summary>The size in pixels that the script has given the window; null for its initial size.</summary>
    internal Vector2? WindowSize { get; private set; }
    public bool NeedsPictures => !isDrawingOff || ScreenshotFile != null;

    /// <summary>Whether time passes as it does for a player.</summary>
    internal bool IsPaced { get; private set; }

    /// <summary>Waits until all frames are drawn. Without a window, the driver would draw them later.</summary>
    internal Action Finish { get; set; } = static () => { };

    internal void Update(App app, float step)
    {
        frameCount++;
        maxFrameTime = TimeSpan.FromTicks(Math.Max(maxFrameTime.Ticks, (clock.Elapsed - lastFrame).Ticks));
        lastFrame = clock.Elapsed;
        if (timedCommand is { } timer)
        {
            Finish();
            Console.WriteLine($"{timer.Command} took {Stopwatch.GetElapsedTime(timer.Start).TotalMilliseconds:0} ms");
            timedCommand = null;
        }
        if (ScreenshotFile != null) return;                                           // first take the screenshot
        foreach (var d in drags)
        {
            float share = (float)Math.Clamp((time - d.Start) / (d.End - d.Start), 0, 1);
            Move(app.Stage, d.Id, Vector2.Lerp(d.From, d.To, share));
        }
        drags.RemoveAll(d => time >= d.End);
        foreach (var (key, until) in keys) if (time >= until) app.Keys.ReleaseKey(key);
        keys.RemoveAll(k => time >= k.Until);
        for (; nextLine < lines.Count && lines[nextLine].Time <= time + 1e-6 && ScreenshotFile == null; nextLine++)
            try
            {
                var line = lines[nextLine];
                if (line.Command == "wait" && MustWait(app.Stage, line.Arguments[0]))
                {
                    waitTime.Start();
                    float timeout = line.Arguments.Length > 1 ? ParseNumber(line.Arguments[1]) : DefaultTimeout;
                    // Returns before time advances, so that later lines wait, too.
                    if (waitTime.Elapsed.TotalSeconds < timeout) return;
                    throw new TimeoutException("timed out");
                }
                waitTime.Reset();
                RunCommand(app, line);
            }
            catch (Exception e) when (e is KeyNotFoundException or InvalidOperationException or FormatException
                or IndexOutOfRangeException or ArgumentException or TimeoutException)
            {
                var failedLine = lines[nextLine];
                string action = string.Join(' ', [failedLine.Command, .. failedLine.Arguments]);
                throw new InvalidOperationException($"{file}, line {failedLine.Number}, {action}: {e.Message}", e);
            }
        time += step;
    }

    void RunCommand(App app, Line line)
    {
        var stage = app.Stage;
        var arguments = line.Arguments;
        switch (line.Command)
        {
            case "tap" when char.IsAsciiDigit(arguments[0][0]):
                Press(stage, 0, ParsePosition(stage, arguments[0]));
                Lift(stage, 0);
                break;
            case "tap": stage.Tap(FindShown(stage, arguments[0])); break;
            case "down": Press(stage, ParseFinger(arguments[0]), ParsePosition(stage, arguments[1])); break;
            case "move" when arguments.Length > 2:
                int finger = ParseFinger(arguments[0]);
                drags.Add(new(finger, fingers[finger], ParsePosition(stage, arguments[1]), time,
                    time + ParseNumber(arguments[2])));
                break;
            case "move": Move(stage, ParseFinger(arguments[0]), ParsePosition(stage, arguments[1])); break;
            case "up": Lift(stage, ParseFinger(arguments[0])); break;
            case "wait": break;
            case "wheel": stage.HandleWheel(ParseNumber(arguments[0])); break;
            case "key":
                var key = Enum.Parse<Key>(char.IsDigit(arguments[0][0]) ? "D" + arguments[0] : arguments[0], true);
                app.Keys.PressKey(key);
                keys.Add((key, time + (arguments.Length > 1 ? ParseNumber(arguments[1]) : .001f)));
                break;
            case "type": app.Keys.TypeText(string.Join(' ', arguments)); break;
            case "shot": ScreenshotFile = string.Join(' ', arguments); break;
            case "size": WindowSize = ParsePoint(arguments[0]); break;
            case "print": Console.WriteLine(FillPlaceholders(stage, string.Join(' ', arguments))); break;
            case "trace": Trace.Out = arguments[0] == "on" ? Console.Out : null; break;
            case "pictures": isDrawingOff = arguments[0] == "off"; break;
            case "speed":
                // "velmora bench window" reads this line.
                var totalCpuTime = Environment.CpuUsage.TotalTime;
                Console.WriteLine($"{frameCount / clock.Elapsed.TotalSeconds:0} pictures a second, "
                    + $"{clock.Elapsed.TotalMilliseconds / frameCount:0.00} ms "
                    + $"({(totalCpuTime - cpuTime).TotalMilliseconds / frameCount:0.0} of all cores) and "
                    + $"{(GC.GetAllocatedBytesForCurrentThread() - allocatedBytes) / frameCount} bytes each; "
                    + $"the longest of {frameCount} took {maxFrameTime.TotalMilliseconds:0} ms");
                frameCount = 0;
                maxFrameTime = default;
                lastFrame = default;
                allocatedBytes = GC.GetAllocatedBytesForCurrentThread();
                cpuTime = totalCpuTime;
                clock.Restart();
                break;
            case "pace": IsPaced = arguments[0] == "on"; break;
            case "clock" when arguments.Length == 0: clockStart = Stopwatch.GetTimestamp(); break;
            case "clock":
                double seconds = Stopwatch.GetElapsedTime(clockStart).TotalSeconds;
                Console.WriteLine(FormattableString.Invariant($"{string.Join(' ', arguments)} after {seconds:0.00} s"));
                break;
            case "time":
                Finish();
                timedCommand = (string.Join(' ', arguments), Stopwatch.GetTimestamp());
                RunCommand(app, line with { Command = arguments[0], Arguments = arguments[1..] });
                break;
            case "end": app.Close(); break;
            default:
                if (!Commands.TryGetValue(line.Command, out var command)) throw new FormatException("unknown command");
                command(arguments);
                break;
        }
    }

    void Press(Stage stage, int id, Vector2 position)
    {
        fingers[id] = position;
        stage.HandlePointer(id, TouchPhase.Down, position * stage.PixelsPerUnit);
    }

    void Move(Stage stage, int id, Vector2 position)
    {
        fingers[id] = position;
        stage.HandlePointer(id, TouchPhase.Move, position * stage.PixelsPerUnit);
    }
    void Lift(Stage stage, int id) => stage.HandlePointer(id, TouchPhase.Up, fingers[id] * stage.PixelsPerUnit);

    static int ParseFinger(string text) => int.Parse(text, CultureInfo.InvariantCulture);
    static float ParseNumber(string text) => float.Parse(text, CultureInfo.InvariantCulture);

    static Vector2 ParsePoint(string text) =>
        text.Split(',') is [var x, var y]
            ? new(ParseNumber(x), ParseNumber(y))
            : throw new FormatException($"\"{text}\" isn't a position: write x,y");

    static Vector2 ParsePosition(Stage stage, string text)
    {
        if (char.IsAsciiDigit(text[0])) return ParsePoint(text);
        int plus = text.IndexOf('+');
        if (plus < 0) return FindShown(stage, text).Bounds.Middle;
        return FindShown(stage, text[..plus]).Bounds.Middle + ParsePoint(text[(plus + 1)..]);
    }

    // "!id" waits until the widget isn't visible.
    static bool MustWait(Stage stage, string id) => IsVisible(stage, id.TrimStart('!')) == (id[0] == '!');

    static bool IsVisible(Stage stage, string id) => stage.Root.FindAll<Node>(id).Exists(static n => n.IsShown);

    // Returns the first visible widget with this ID, or a hidden one if all are hidden.
    static Node FindShown(Stage stage, string id)
    {
        stage.UpdateLayout();
        return stage.Root.FindAll<Node>(id).Find(n => n.IsShown) ?? stage.Root.FindOrNull(id)
            ?? throw new KeyNotFoundException($"there is no widget \"{id}\"");
    }

    static string FillPlaceholders(Stage stage, string text) =>
        System.Text.RegularExpressions.Regex.Replace(text, @"\{(\w+)\}",
            m => stage.Root.FindOrNull(m.Groups[1].Value) is Widget w ? w.Text : "?");
}

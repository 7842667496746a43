using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Running;
using Velmora.Screen.Puppets;
using Velmora.Screen.Storage;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>
/// A viewer of a match with its own client, but without a window. It reports what can be seen and heard.
/// </summary>
sealed class MatchViewer : IDisposable
{
    /// <summary>
    /// Members that aren't compared, because they change in every frame or depend on where the viewer looks.
    /// </summary>
    static readonly string[] moving =
    [
        "Center", "Ground", "SortingY", "Top", "BarRoom", "Way", "Climb", "Frame", "Rate", "FrameCount", "IsEnded"
    ];

    /// <summary>
    /// Widgets that aren't compared, because they show only the last moments: the connection, the damage of the last
    /// second, or a new offer of the shop.
    /// </summary>
    static readonly string[] passing =
    [
        "system", "taken", "mask", "CanvasHealthBar", "KillMessage", "AttackPinPrefab", "DefendPinPrefab", "scrollMsg"
    ];

    /// <summary>
    /// Widgets that are compared even while they are transparent, because other widgets need their space.
    /// </summary>
    static readonly string[] givingWay = ["whole", "HealthBarPrefabFriend", "HealthBarPrefabEnemy"];

    /// <summary>Messages that are shown once, for a while.</summary>
    static readonly string[] news =
        ["quickMessageBroadcast", "messageItem", "KillMessage", "attackPin", "defendPin"];

    public const string KillFeed = "kill feed";

    static readonly Dictionary<Type, (string Name, Func<object, object?> Read)[]> shown = [];

    readonly ExecutionContext game;
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly StringWriter trace = new();
    App app = null!;
    GameScene scene = null!;

    /// <param name="userId">account ID of the player whose match it is; empty for a spectator</param>
    public MatchViewer(Session session, string userId = "")
    {
        Session = session;
        ExecutionContext? own = null;
        ExecutionContext.Run(ExecutionContext.Capture()!, _ =>
        {
            GameInstance.StartNew();
            own = ExecutionContext.Capture();
            GameScene.Next = static () => new MainMenu();
            var preferences = new Preferences(Path.Combine(folder.FullName, "preferences.json"));
            app = new(preferences, silent: true) { Texts = { Language = "zh-CN" } };
            LocalizationUtil.Use(app.Texts);
            Trace.Out = trace;
            UserManager.Instance.ObjectId = userId;
            scene = new GameScene(session);
            app.Scenes.Load(scene);
        }, null);
        game = own!;
    }

    public Session Session { get; }

    public int Tick => Session.Predicted.Tick;

    public void Run(int frames = 1) => ExecutionContext.Run(game, _ =>
    {
        for (; frames > 0; frames--) app.Update(1 / 60f);
    }, null);

    /// <summary>Does something in the viewer's client.</summary>
    public void Do(Action<GameScene> what) => ExecutionContext.Run(game, _ => what(scene), null);

    /// <summary>Returns the sounds that have started since the last call.</summary>
    public string[] TakeSounds()
    {
        string[] sounds = [.. trace.ToString().Split('\n').Where(static line => line.StartsWith("sound "))
            .Select(static line => line[6..].Trim())];
        trace.GetStringBuilder().Clear();
        return sounds;
    }

    /// <summary>Returns the messages that are on the screen.</summary>
    public IEnumerable<string> Read()
    {
        var read = new List<string>();
        Do(scene => read.AddRange(news.SelectMany(scene.Root.FindAll<Node>)
            .Where(static node => node.IsShown).Select(static node => node.Name)));
        return read;
    }

    /// <summary>Returns everything that can be seen, with the unit or widget that shows it.</summary>
    public Dictionary<string, object> ReadScreen()
    {
        var seen = new Dictionary<string, object>();
        ExecutionContext.Run(game, _ =>
        {
            foreach (var child in scene.World.Children)
                if (child is EntityView { Visible: true, LookAlpha: > 0, ClipPlayer: { } clip } view)
                    Add(seen, view, clip);
            Add(seen, "world ", scene.World);
            foreach (var page in scene.Root.Children)
                if (page != scene.World) Add(seen, page, "");
            // Viewers who join late miss earlier kill messages. All other viewers must see these messages in the
            // colours of the same team.
            if (scene.Root.FindOrNull("KillMessage") is { IsShown: true } kill)
                foreach (string part in (string[])["KillingContainer", "LeftPortrait", "RightPortrait"])
                    seen[$"{KillFeed} {part}"] = kill.Find<Widget>(part).Look;
        }, null);
        return seen;
    }

    void Add(Dictionary<string, object> seen, EntityView view, SpriteClipPlayer clip)
    {
        string look = clip.Puppet.Name.TrimEnd('!');
        if (EntityViews.Instance!.Find(view.Entity) != view)
        {
            seen["loose " + look] = "seen";               // its entity has gone, or it never had one
            return;
        }
        string unit = $"{view.Entity.Index} {view.Prototype?.GetNote("Look")} ";
        Add(seen, unit, view);
        Add(seen, unit, clip);
        seen[unit + "wears"] = look;
        seen[unit + "carries"] = string.Join(' ', view.Effects.Select(static effect => effect.ClipPlayer!.Puppet.Name)
            .Order());
        seen[unit + "reaches"] = view.GetComponent<RangeWarningUI>()?.Circle ?? default;
        if (view.GetComponent<CharacterUIMain>()?.Bar is { } bar) Add(seen, bar, unit + "bar");
    }

    static void Add(Dictionary<string, object> seen, string unit, object thing)
    {
        if (!shown.TryGetValue(thing.GetType(), out var fields))
            shown[thing.GetType()] = fields = [.. FieldsOf(thing.GetType())];
        foreach (var (name, read) in fields)
            if (read(thing) is { } value) seen[unit + name] = value;
    }

    static IEnumerable<(string, Func<object, object?>)> FieldsOf(Type type)
    {
        foreach (var member in type.GetMembers(BindingFlags.Instance | BindingFlags.Public))
        {
            if (member.DeclaringType == typeof(Node) || moving.Contains(member.Name)) continue;
            if (member is FieldInfo field && IsPlain(field.FieldType)) yield return (member.Name, field.GetValue);
            if (member is PropertyInfo { CanRead: true } property && IsPlain(property.PropertyType))
                yield return (member.Name, property.GetValue);
        }

        static bool IsPlain(Type type) => type.IsPrimitive || type.IsEnum || type == typeof(string)
            || type == typeof(EntityRef) || type == typeof(Vector2) || type == typeof(Microsoft.Xna.Framework.Color);
    }

    static void Add(Dictionary<string, object> seen, Node node, string path)
    {
        if (!node.Visible || node.Alpha <= 0 && !givingWay.Contains(node.Name)
            || passing.Contains(node.Name)) return;
        path += "/" + node.Name;
        if (seen.ContainsKey(path)) path += "#" + node.Parent!.Children.ToList().IndexOf(node);
        seen[path] = node is not Widget widget ? "" : $"{widget.Look} {widget.Text} {widget.Tint} {widget.Fill:f1}";
        foreach (var child in node.Children) Add(seen, child, path);
    }

    public void Dispose()
    {
        ExecutionContext.Run(game, _ => app.Dispose(), null);
        folder.Delete(true);
    }
}

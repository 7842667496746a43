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
    static readonly string[] ignoredMembers =
    [
        nameof(World.Center), nameof(EntityView.Ground), nameof(EntityView.SortingY), nameof(EntityView.BarTop),
        nameof(PooledEntityView.Climb), nameof(EntityView.Frame), nameof(SpriteClipPlayer.Rate),
        nameof(SpriteClipPlayer.FrameCount), nameof(SpriteClipPlayer.IsEnded)
    ];

    /// <summary>
    /// Widgets that aren't compared, because they show only the last moments: the connection, the damage of the last
    /// second, or a new offer of the shop.
    /// </summary>
    static readonly string[] ignoredWidgets =
    [
        "system", "taken", "mask", "CanvasHealthBar", "KillMessage", "AttackPinPrefab", "DefendPinPrefab", "scrollMsg"
    ];

    /// <summary>
    /// Health bars and their parts. They become transparent while other widgets need the space, but are compared even
    /// then.
    /// </summary>
    static readonly string[] fadingWidgets = ["whole", "HealthBarPrefabFriend", "HealthBarPrefabEnemy"];

    /// <summary>Messages that are shown once, for a while.</summary>
    static readonly string[] messageWidgets =
        ["quickMessageBroadcast", "messageItem", "KillMessage", "attackPin", "defendPin"];

    public const string KillFeed = "kill feed";

    static readonly Dictionary<Type, (string Name, Func<object, object?> Read)[]> comparedMembers = [];

    readonly ExecutionContext gameContext;
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");
    readonly StringWriter trace = new();
    App app = null!;
    GameScene scene = null!;

    /// <param name="userId">account ID of the player whose match it is; empty for a spectator</param>
    public MatchViewer(Session session, string userId = "")
    {
        Session = session;
        ExecutionContext? context = null;
        ExecutionContext.Run(ExecutionContext.Capture()!, _ =>
        {
            GameInstance.StartNew();
            context = ExecutionContext.Capture();
            GameScene.CreateNextScene = static () => new MainMenu();
            var preferences = new Preferences(Path.Combine(folder.FullName, "preferences.json"));
            app = new(preferences, silent: true) { Texts = { Language = "zh-CN" } };
            LocalizationUtil.Use(app.Texts);
            Trace.Out = trace;
            UserManager.Instance.ObjectId = userId;
            scene = new GameScene(session);
            app.Scenes.Load(scene);
        }, null);
        gameContext = context!;
    }

    public Session Session { get; }

    public int Tick => Session.Predicted.Tick;

    public void Run(int frames = 1) => ExecutionContext.Run(gameContext, _ =>
    {
        for (; frames > 0; frames--) app.Update(1 / 60f);
    }, null);

    /// <summary>Does something in the viewer's client.</summary>
    public void Invoke(Action<GameScene> action) => ExecutionContext.Run(gameContext, _ => action(scene), null);

    /// <summary>Returns the sounds that have started since the last call.</summary>
    public string[] TakeSounds()
    {
        string[] sounds = [.. trace.ToString().Split('\n').Where(static line => line.StartsWith("sound "))
            .Select(static line => line[6..].Trim())];
        trace.GetStringBuilder().Clear();
        return sounds;
    }

    /// <summary>Returns the messages that are on the screen.</summary>
    public IEnumerable<string> GetMessages()
    {
        var messages = new List<string>();
        Invoke(scene => messages.AddRange(messageWidgets.SelectMany(scene.Root.FindAll<Node>)
            .Where(static node => node.IsShown).Select(static node => node.Name)));
        return messages;
    }

    /// <summary>Returns everything that can be seen, with the unit or widget that shows it.</summary>
    public Dictionary<string, object> ReadScreen()
    {
        var screen = new Dictionary<string, object>();
        ExecutionContext.Run(gameContext, _ =>
        {
            foreach (var child in scene.World.Children)
                if (child is EntityView { Visible: true, LookAlpha: > 0, ClipPlayer: { } clip } view)
                    Add(screen, view, clip);
            Add(screen, "world ", scene.World);
            foreach (var page in scene.Root.Children)
                if (page != scene.World) Add(screen, page, "");
            // Viewers who join late miss earlier kill messages. All other viewers must see these messages in the
            // colours of the same team.
            if (scene.Root.FindOrNull("KillMessage") is { IsShown: true } killMessage)
                foreach (string part in (string[])["KillingContainer", "LeftPortrait", "RightPortrait"])
                    screen[$"{KillFeed} {part}"] = killMessage.Find<Widget>(part).Look;
        }, null);
        return screen;
    }

    void Add(Dictionary<string, object> screen, EntityView view, SpriteClipPlayer clip)
    {
        string look = clip.Puppet.Name.TrimEnd('!');
        if (EntityViews.Instance!.Find(view.Entity) != view)
        {
            screen["loose " + look] = "seen";               // the view has no entity, or its entity is gone
            return;
        }
        string unit = $"{view.Entity.Index} {view.Prototype?.GetNote("Look")} ";
        Add(screen, unit, view);
        // Only shots are drawn in their direction. The others have it from a unit that was thrown into the air.
        if (view is PooledEntityView { Kind: not EffectKind.Shot })
            screen.Remove(unit + nameof(PooledEntityView.Direction));
        Add(screen, unit, clip);
        screen[unit + "wears"] = look;
        screen[unit + "carries"] = string.Join(' ', view.Effects.Select(static effect => effect.ClipPlayer!.Puppet.Name)
            .Order());
        screen[unit + "reaches"] = view.GetComponent<RangeWarningUI>()?.CircleColour ?? default;
        if (view.GetComponent<CharacterUIMain>()?.Bar is { } bar) Add(screen, bar, unit + "bar");
    }

    static void Add(Dictionary<string, object> screen, string unit, object source)
    {
        if (!comparedMembers.TryGetValue(source.GetType(), out var members))
            comparedMembers[source.GetType()] = members = [.. GetComparedMembers(source.GetType())];
        foreach (var (name, getValue) in members)
            if (getValue(source) is { } value) screen[unit + name] = value;
    }

    static IEnumerable<(string, Func<object, object?>)> GetComparedMembers(Type type)
    {
        foreach (var member in type.GetMembers(BindingFlags.Instance | BindingFlags.Public))
        {
            if (member.DeclaringType == typeof(Node) || ignoredMembers.Contains(member.Name)) continue;
            if (member is FieldInfo field && IsPlain(field.FieldType)) yield return (member.Name, field.GetValue);
            if (member is PropertyInfo { CanRead: true } property && IsPlain(property.PropertyType))
                yield return (member.Name, property.GetValue);
        }

        static bool IsPlain(Type type) => type.IsPrimitive || type.IsEnum || type == typeof(string)
            || type == typeof(EntityRef) || type == typeof(Vector2) || type == typeof(Microsoft.Xna.Framework.Color);
    }

    static void Add(Dictionary<string, object> screen, Node node, string path)
    {
        if (!node.Visible || node.Alpha <= 0 && !fadingWidgets.Contains(node.Name)
            || ignoredWidgets.Contains(node.Name)) return;
        path += "/" + node.Name;
        if (screen.ContainsKey(path)) path += "#" + node.Parent!.Children.ToList().IndexOf(node);
        screen[path] = node is not Widget widget ? "" : $"{widget.Look} {widget.Text} {widget.Tint} {widget.Fill:f1}";
        foreach (var child in node.Children) Add(screen, child, path);
    }

    public void Dispose()
    {
        ExecutionContext.Run(gameContext, _ => app.Dispose(), null);
        folder.Delete(true);
    }
}

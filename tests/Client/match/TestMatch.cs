using System.Runtime.CompilerServices;
using Velmora.Client.Match;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

/// <summary>
/// A match without a window, in which play has just begun. Bots stand still. Clips, sounds and numbers are recorded.
/// </summary>
sealed class TestMatch : IDisposable
{
    readonly string preferencesFile = Path.Combine(Path.GetTempPath(), $"velmora-{Guid.NewGuid():N}.json");
    readonly StringWriter trace = new();

    public TestMatch(string hero = "dianmao", int team = 0, MatchModeType mode = MatchModeType.AIMatching,
        Action<Preferences>? setPreferences = null, string? screens = null)
    {
        App = new(new Preferences(preferencesFile), silent: true) { Texts = { Language = "zh-CN" } };
        if (screens != null) App.Screens = new(screens, App.Texts);
        setPreferences?.Invoke(App.Preferences);
        LocalizationUtil.Use(App.Texts);
        App.Scheduler.Every(this, 0, ClientTestFramework.Loop.Update);
        App.Update(0);
        App.Scenes.Load(Scene = LocalMatch.CreateScene(GameData.Heroes.First(h => h.Folder == hero), mode, team,
            seed: 7));
        RunUntil(() => Frame.Global.Status == GamePlayStatus.Game);
        foreach (var e in Frame.With<PlayerData, CharacterData>()) Heroes.Add(e);
        if (mode == MatchModeType.NoviceGuidance) return;
        foreach (var e in Heroes) Frame.Get<PlayerData>(e).IsAiDisable = true;
        // The hero starts on the lane, away from the fountain that heals.
        Frame.Get<Transform2D>(Me).Position = new(-50, 5);
        Frame.Get<CharacterData>(Me).ForceTeleport();
        Run(.1f);
        Trace.Out = trace;
    }

    public App App { get; }
    public GameScene Scene { get; }
    public List<EntityRef> Heroes { get; } = [];
    /// <summary>The player's own hero.</summary>
    public EntityRef Me => GameManager.GetLocalPlayer();
    /// <summary>The first hero of the other team.</summary>
    public EntityRef Opponent =>
        Heroes.First(e => Frame.Get<CharacterData>(e).TeamID != Frame.Get<CharacterData>(Me).TeamID);
    public Frame Frame => MatchSimulation.Session!.Verified;

    public EntityView View(EntityRef entity) => GameManager.GetEntityTransform(entity)!;
    public T Component<T>(EntityRef entity) where T : Component => View(entity).GetComponent<T>()!;

    public void Run(float seconds)
    {
        for (int i = (int)MathF.Round(seconds * 60); i > 0; i--) App.Update(1 / 60f);
    }

    /// <summary>Loads a sound, so that it can be heard at once.</summary>
    public void LoadSound(string sound) => App.Sound.GetSound(sound).Wait();

    /// <summary>Runs the match until a condition is met.</summary>
    public void RunUntil(Func<bool> condition, [CallerArgumentExpression(nameof(condition))] string description = "") =>
        TestScene.RunUntil(App, condition, () => Run(.1f), description);

    /// <summary>Raises an event, as if it had happened in the last tick.</summary>
    public void RaiseEvent<T>(in T frameEvent) where T : unmanaged, IFrameEvent
    {
        Frame.RaisedEvents.Clear();
        Frame.Raise(frameEvent);
        MatchSimulation.Session!.Events.Collect(Frame);
    }

    /// <summary>
    /// Returns what has been recorded since the last call: the lines of one kind, such as "clip", "sound" or "number",
    /// or all for "".
    /// </summary>
    public string[] TakeTrace(string kind)
    {
        string[] lines = trace.ToString().Split('\n', StringSplitOptions.RemoveEmptyEntries);
        trace.GetStringBuilder().Clear();
        if (kind == "") return [.. lines.Select(line => line.Trim())];
        return [.. lines.Where(line => line.StartsWith(kind + " ")).Select(line => line[(kind.Length + 1)..].Trim())];
    }

    public void Dispose()
    {
        Trace.Out = null;
        App.Dispose();
        File.Delete(preferencesFile);
    }
}

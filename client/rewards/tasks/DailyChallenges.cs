/*
 * Keeps the current set of tasks in todaysChallenges, counts what players do towards them and
 * tells listeners. The constructor takes up the set saved in the folder, or fetches one from the
 * data or the web; CheckRefresh fetches another when the day has changed. A fetched set passes
 * through Begin, which publishes, saves and announces it. Action and SkipChallenge change the
 * tasks of that set in place and save it again. The static methods work through instance, so an
 * object has to be constructed with useDailyChallenges on before they do anything.
 */
using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Rewards;

/// <summary>
/// The day's tasks. They belong to this device, lie in a file of its own and are new with each day in Beijing. Whatever a
/// player does is told here: <c>DailyChallenges.Action(TaskConstants.DAILY_START_MATCH_3, 1)</c>.
/// </summary>
public sealed class DailyChallenges
{
    const string DayKey = "lastDayOfYear", SetKey = "last-taskSet";

    /// <summary>
    /// Each listener is kept with the component it belongs to, so that Add and Tell can drop it
    /// once that component is destroyed.
    /// </summary>
    static readonly Own<List<(Component Owner, Action<DC> Tell)>> OnTodaysChallengesFetch = new(static () => []);
    static readonly Own<List<(Component Owner, Action<DailyChallenge, int> Tell)>> OnChallengeActionDone = new(static () => []);
    static readonly Own<List<(Component Owner, Action<DailyChallenge, int> Tell)>> OnChallengeSkip = new(static () => []);

    readonly Retention host;
    readonly string folder;
    readonly Preferences preferences;

    /// <param name="folder">where this device keeps the tasks</param>
    public DailyChallenges(Retention host, string folder, Preferences preferences)
    {
        (this.host, this.folder, this.preferences) = (host, folder, preferences);
        // With daily challenges off, instance is null, and this is what IsActive tests.
        instance = host.useDailyChallenges ? this : null;
        todaysChallenges = null;
        if (instance == null) return;
        // Null when the file is missing, empty or unreadable. A local source is asked only in that
        // case, while a web source is asked each time.
        todaysChallenges = TaskCatalogue.Read(TaskCatalogue.Fetch(TODAYS_CHALLENGE_PATH));
        FetchChallengesOnline(fresh =>
        {
            // Tested when the answer arrives, not when it is asked for: a saved set with tasks in
            // it, and the progress made on it, wins over the fetched one.
            if (todaysChallenges is { challenges.Count: > 0 }) return;
            Begin(fresh);
        });
    }

    static readonly Own<DailyChallenges?> ownInstance = new();
    public static DailyChallenges? instance { get => ownInstance.Value; private set => ownInstance.Value = value; }

    static readonly Own<DC?> ownTodaysChallenges = new();

    /// <summary>The one set: who shows or claims tasks has this very object. Null until it has come.</summary>
    public static DC? todaysChallenges { get => ownTodaysChallenges.Value; private set => ownTodaysChallenges.Value = value; }

    /// <summary>Tells this set from others, also from those of other devices.</summary>
    public string SetId => preferences.GetText(SetKey);

    string TODAYS_CHALLENGE_PATH => Path.Combine(folder, "TodaysChallenges.txt");
    string SIM_SERVER_CHALLENGE_PATH => Path.Combine(folder, "ServerChallenges.txt");

    /// <summary>Writes the tasks down as they are now.</summary>
    public static void Save()
    {
        if (IsActive && todaysChallenges != null) TaskCatalogue.Save(TaskCatalogue.Write(todaysChallenges), instance!.TODAYS_CHALLENGE_PATH);
    }

    // ---- new tasks

    /// <summary>With each visit of home: a new day has new tasks, from midnight on.</summary>
    public void CheckRefresh()
    {
        int today = DateTimeUtil.GetBeiJingTime().DayOfYear;
        // The default of -1 is no day of the year, so a device without a stored day gets new tasks
        // at once.
        if (preferences.GetInt(DayKey, -1) == today) return;
        preferences.SetInt(DayKey, today);
        // Written before the fetch, so a listener that hears of the new set already reads its new
        // SetId.
        preferences.SetText(SetKey, $"{DateTimeUtil.GetTimestamp()}");
        preferences.Save();
        RefreshData();
    }

    public void RefreshData()
    {
        Simulation.Log.Message("Task Refreshed");
        // Has to come before the fetch: a local source is read only while there is no set, and
        // Convert leaves out tasks that the current set has. Until the new set arrives, Action
        // changes nothing.
        todaysChallenges = null;
        FetchChallengesOnline(Begin);
    }

    void Begin(DC fresh)
    {
        // Published first, because Save writes todaysChallenges and listeners may read it.
        todaysChallenges = fresh;
        Save();
        Tell(OnTodaysChallengesFetch.Value, tell => tell(fresh));
    }

    /// <summary>
    /// Calls onComplete only with a set that could be converted; otherwise an error is logged and
    /// the current set stays as it is. A local file answers before this method returns, a web
    /// address through a callback.
    /// </summary>
    public void FetchChallengesOnline(Action<DC> onComplete)
    {
        if (host.tabType == ChallengeSource.LOCALFILE)
        {
            if (host.jsonFile == "") Simulation.Log.Error("Missing JSON File reference");
            else if (todaysChallenges == null) Take(TaskCatalogue.Shipped(host.jsonFile));
        }
        else if (host.hostUrl == "") Simulation.Log.Error("Host url can't be empty!");
        else _ = Web.Get(host.hostUrl, Take);

        void Take(JsonElement? catalogue)
        {
            DC fresh;
            // A null catalogue becomes an undefined element, whose GetProperty throws
            // InvalidOperationException, so it ends in the same error message as a malformed one.
            try { fresh = TaskCatalogue.Convert(catalogue ?? default, todaysChallenges); }
            catch (Exception fault) when (fault is FormatException or OverflowException or KeyNotFoundException or InvalidOperationException)
            {
                Simulation.Log.Error("These are no tasks: " + fault.Message);
                return;
            }
            onComplete(fresh);
        }
    }

    /// <summary>What a server would say; for trying out.</summary>
    public string UpdateAndGetSimServerFile() => TaskCatalogue.UpdateAndGetSimServerFile(host.jsonFile, SIM_SERVER_CHALLENGE_PATH, Random.Shared).ToJsonString();

    // ---- what players do

    public static void Action(string actionId, int incrementBy)
    {
        if (!IsActive || todaysChallenges is not { } today) return;
        // Several tasks can share an action, and each of them advances.
        var found = GetChallengesWithActionId(actionId);
        if (found.Count == 0)
        {
            Simulation.Log.Warning("No Action Id found!");
            return;
        }
        bool isNew = false;
        foreach (var (index, task) in found)
        {
            // A completed task gains no more progress, yet its listeners are still told. Otherwise
            // the sum decides: with progress 2 and maxProgress 3, an increment of 1 gives 3 and
            // completes the task.
            if (task.completed) Simulation.Log.Message(actionId + " Already Completed");
            else if ((task.progress += incrementBy) >= task.maxProgress)
            {
                isNew = task.completed = true;
                Simulation.Log.Message(actionId + " Challenge Completed");
            }
            Tell(OnChallengeActionDone.Value, tell => tell(task, index));
        }
        // Needs a task completed by this very call, so the message isn't repeated with later
        // actions.
        if (isNew && today.challenges.TrueForAll(static task => task.completed)) Simulation.Log.Message("All today's challenges complete");
        Save();
    }

    public static void SkipChallenge(string challengeId)
    {
        if (!IsActive) return;
        var found = GetChallengesWithChallengeId(challengeId);
        if (found.Count == 0) Simulation.Log.Warning("No ChallengeId Id found!");
        bool isNew = false;
        foreach (var (index, task) in found)
        {
            Simulation.Log.Message(challengeId + (task.completed ? " Challenge already completed! Can't skip now" : task.skipped ? " Challenge aready skipped" : " Skipped Challenge"));
            // Neither a completed nor an already skipped task changes, so no listener hears of it
            // and it causes no save.
            if (task.completed || task.skipped) continue;
            isNew = task.skipped = true;
            Tell(OnChallengeSkip.Value, tell => tell(task, index));
        }
        if (isNew) Save();
    }

    public static bool HasActionId(string actionId) => GetChallengesWithActionId(actionId).Count > 0;
    public static bool HasChallengeId(string challengeId) => GetChallengesWithChallengeId(challengeId).Count > 0;
    public static List<TempChallenge> GetChallengesWithActionId(string actionId) => Where(task => task.actionId == actionId);
    public static List<TempChallenge> GetChallengesWithChallengeId(string challengeId) => Where(task => task.challengeId == challengeId);

    /// <summary>
    /// Numbers the tasks before filtering, so the index is the place in the whole set: matches at
    /// places 0 and 2 keep 0 and 2. The results hold the set's own task objects, so changing one
    /// changes what Save writes. Without a set the list is empty.
    /// </summary>
    static List<TempChallenge> Where(Func<DailyChallenge, bool> isWanted) =>
        [.. (todaysChallenges?.challenges ?? []).Select(static (task, index) => new TempChallenge(index, task)).Where(found => isWanted(found.challenge))];

    /// <summary>
    /// Logs an error each time it is read while there is no instance, so it isn't a silent test.
    /// </summary>
    static bool IsActive
    {
        get
        {
            if (instance == null) Simulation.Log.Error("Daily Challenges not activated!");
            return instance != null;
        }
    }

    // ---- who hears of it; nobody any more whose screen has gone

    public static void AddOnTodaysChallengeFetchListener(Component owner, Action<DC> listener)
    {
        Add(OnTodaysChallengesFetch.Value, owner, listener);
        // A set that came earlier is announced at once, so a late listener doesn't miss it. This
        // goes to all fetch listeners, who must therefore cope with hearing of the same set again.
        if (todaysChallenges is { } today) Tell(OnTodaysChallengesFetch.Value, tell => tell(today));
    }

    public static void AddOnChallengeActionDoneListener(Component owner, Action<DailyChallenge, int> listener) => Add(OnChallengeActionDone.Value, owner, listener);
    public static void AddOnChallengeSkipListener(Component owner, Action<DailyChallenge, int> listener) => Add(OnChallengeSkip.Value, owner, listener);

    static void Add<T>(List<(Component Owner, T)> listeners, Component owner, T listener)
    {
        listeners.RemoveAll(static gone => gone.Owner.IsDestroyed);             // homes come and go, and each listens
        // While daily challenges are off, the listener is not kept.
        if (IsActive) listeners.Add((owner, listener));
    }

    static void Tell<T>(List<(Component Owner, T Tell)> listeners, Action<T> tell)
    {
        listeners.RemoveAll(static listener => listener.Owner.IsDestroyed);
        // Goes through a copy, since a listener may add another one meanwhile, and changing the
        // list would break the loop.
        foreach (var (_, listener) in listeners.ToArray()) tell(listener);
    }
}

using Velmora.Client.Lobby;
using Velmora.Client.History;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Coordinates a match: finds the local hero, shows messages and opens panels.</summary>
public sealed partial class GameManager : Component
{
    static readonly SingletonComponent<GameManager> instance = new();
    public static GameManager? Instance { get => instance.Value; private set => instance.Value = value; }

    sealed class ViewerState
    {
        public readonly List<EntityRef> Heroes = [], EnemyHeroes = [];

        /// <summary>The number of heroes created so far. Exchanging a hero in practice creates a new hero.</summary>
        public int CreatedHeroCount;

        /// <summary>The viewer's team. It changes when a spectator follows a hero of the other team.</summary>
        public int Team;
    }

    static readonly PerGame<ViewerState> viewerState = new(static () => new());

    /// <summary>
    /// All heroes in the order of the frame, and the heroes of the opposing team. Both lists only change when a hero
    /// is exchanged in practice, or when the viewer's team changes.
    /// </summary>
    public static List<EntityRef> Heroes => viewerState.Value.Heroes;
    public static List<EntityRef> EnemyHeroes => viewerState.Value.EnemyHeroes;

    /// <summary>Whether the map is mirrored, because the local hero is on the second team.</summary>
    public bool isMirrorFlip => ((GameScene)Scene).World.IsMirrored;

    /// <summary>The role of the local player's hero.</summary>
    [PartnerApi] public HeroType heroType => HeroLooks.FindInfo(GetLocalPlayer())?.Role ?? 0;

    protected override void OnCreate() => Instance = this;

    protected override void OnDestroy()
    {
        if (Instance == this) viewerState.Value = new();
    }

    /// <summary>Leaves the match at the player's request.</summary>
    /// <param name="place">where the player goes, such as their team room; null for the home screen</param>
    public static void Leave(App app, LobbyPlace? place = null)
    {
        GameLobby.Instance.Leave(place);
        if (MatchSimulation.Session is { } match) ReplayDataManager.ExportDialogReplayAndDB(match);
        app.Scenes.Load(GameScene.CreateNextScene());
    }

    /// <summary>Stops watching a match, and returns to its room or to the main menu.</summary>
    public static void StopWatching(App app)
    {
        GameLobby.Instance.StopWatching();
        Leave(app);
    }

    /// <summary>
    /// Returns the hero of the local player, or the hero that a spectator follows. None if that hero doesn't exist yet.
    /// </summary>
    public static EntityRef GetLocalPlayer()
    {
        if (MatchSimulation.Verified == null) return EntityRef.None;
        InitHeroes();
        foreach (var hero in Heroes)
            if (IsLocalPlayer(hero, true)) return hero;
        return EntityRef.None;
    }

    /// <summary>
    /// Returns whether an entity is the hero of the local player, or the hero that a spectator follows.
    /// </summary>
    /// <param name="playerCharacter">whether the entity may be a hero; if false, the result is always false</param>
    public static unsafe bool IsLocalPlayer(EntityRef entity, bool playerCharacter)
    {
        if (!playerCharacter || MatchSimulation.Predicted is not { } frame) return false;
        if (MatchSimulation.IsWatching) return ForOfWar.Instance?.replayLocalHero == entity && !entity.IsNone;
        var player = frame.Find<PlayerData>(entity);
        return player != null && frame.IsLocal(player->Player.Slot);
    }

    /// <summary>
    /// Returns the local player's team; 0 if they have no hero. Also works while their hero isn't predicted, because
    /// the camera is far away.
    /// </summary>
    public static int GetLocalEntityTeamID()
    {
        if (MatchSimulation.Predicted is not { } frame) return 0;
        foreach (var hero in frame.With<Transform2D, KCC, PlayerData, CharacterData, Abilities>())
            if (IsLocalPlayer(hero, true)) return frame.Get<CharacterData>(hero).TeamID;
        return 0;
    }

    /// <summary>Fills <see cref="Heroes"/> and <see cref="EnemyHeroes"/> again if they are outdated.</summary>
    public static void InitHeroes()
    {
        if (MatchSimulation.Verified is not { } frame) return;
        var viewer = viewerState.Value;
        int createdHeroCount = frame.Global.ActivePlayerCount;
        int team = ForOfWar.Instance?.teamID ?? 0;
        if (viewer.CreatedHeroCount == createdHeroCount && viewer.Team == team) return;
        viewer.CreatedHeroCount = createdHeroCount;
        viewer.Team = team;
        Heroes.Clear();
        EnemyHeroes.Clear();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>())
        {
            Heroes.Add(hero);
            if (frame.Get<CharacterData>(hero).TeamID != team) EnemyHeroes.Add(hero);
        }
    }

    /// <summary>
    /// Returns a player's name, escaped for rich text. In ladder matches, players have numbers instead of names: 1 to 3
    /// in the first team, 4 to 6 in the second.
    /// </summary>
    public static string NameOf(Frame frame, EntityRef hero)
    {
        ref readonly var player = ref frame.Get<PlayerData>(hero);
        if (frame.Config.MatchModeType != MatchModeType.LadderMatching)
            return RichText.Escape(player.Nickname.ToString());
        int firstNumber = frame.Get<CharacterData>(hero).TeamID == 0 ? 1 : 4;
        return MenuManager.Localization("天梯玩家") + Numbers.Format(firstNumber + (int)player.Index);
    }

    /// <summary>Returns the view of an entity, or null.</summary>
    public static EntityView? GetEntityTransform(EntityRef entity) => EntityViews.Instance?.Find(entity);
}

using Velmora.Client.Lobby;
using Velmora.Client.History;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The coordinator of a match: who is the local hero, what the whole team is told, which panels are open.</summary>
public sealed partial class GameManager : Component
{
    static readonly Living<GameManager> instance = new();
    public static GameManager? Instance { get => instance.Value; private set => instance.Value = value; }

    sealed class Seen
    {
        public readonly List<EntityRef> Heroes = [], EnemyHeroes = [];

        /// <summary>How many heroes had been made by then; one who is exchanged in practice counts again.</summary>
        public int Made;

        /// <summary>Whose side is the own one: who watches may turn to a hero of the other.</summary>
        public int Team;
    }

    static readonly PerGame<Seen> seen = new(static () => new());

    /// <summary>
    /// All heroes in the frame's order, and those of the other side; filled once a match, and again when one is exchanged in practice or
    /// one looks from the other side.
    /// </summary>
    public static List<EntityRef> Heroes => seen.Value.Heroes;
    public static List<EntityRef> EnemyHeroes => seen.Value.EnemyHeroes;

    /// <summary>The local hero is on the second team and sees everything from the other side.</summary>
    public bool isMirrorFlip => ((GameScene)Scene).World.IsMirrored;

    /// <summary>What the local player's hero is good at.</summary>
    [ForPartners] public HeroType heroType => HeroLooks.InfoOf(GetLocalPlayer())?.Role ?? 0;

    protected override void OnCreate() => Instance = this;

    protected override void OnDestroy()
    {
        if (Instance == this) seen.Value = new();
    }

    /// <summary>Back to the start, by the player's own wish.</summary>
    /// <param name="back">into the room where his friends were when they searched for this match</param>
    public static void Leave(App app, WayBack? back = null)
    {
        GameLobby.Instance.Leave(back);
        if (MatchSimulation.Session is { } match)
        {
            ReplayDataManager.ExportDialogReplayAndDB(match);
            if (match.Verified.Global.Status != GamePlayStatus.Finished && !MatchSimulation.IsWatching && ServerMatch.IdOf(match) is { Length: > 0 } left)
                _ = TapDataStorage.Instance.LeaveMatch(left);
        }
        app.Scenes.Load(GameScene.Next());
    }

    /// <summary>Back to the room whose match it was, or to the start.</summary>
    public static void StopWatching(App app)
    {
        GameLobby.Instance.StopWatching();
        Leave(app);
    }

    public static EntityRef GetLocalPlayer()
    {
        if (MatchSimulation.Verified == null) return EntityRef.None;
        InitHeroes();
        foreach (var hero in Heroes)
            if (IsLocalPlayer(hero, true)) return hero;
        return EntityRef.None;
    }

    public static unsafe bool IsLocalPlayer(EntityRef entity, bool playerCharacter)
    {
        if (!playerCharacter || MatchSimulation.Predicted is not { } frame) return false;
        if (MatchSimulation.IsWatching) return ForOfWar.Instance?.replayLocalHero == entity && !entity.IsNone;
        var player = frame.Find<PlayerData>(entity);
        return player != null && frame.IsLocal(player->Player.Slot);
    }

    /// <summary>Also while he looks at the other end of the garden, and predicted ticks leave his hero out.</summary>
    public static int GetLocalEntityTeamID()
    {
        if (MatchSimulation.Predicted is not { } frame) return 0;
        foreach (var hero in frame.With<Transform2D, KCC, PlayerData, CharacterData, Abilities>())
            if (IsLocalPlayer(hero, true)) return frame.Get<CharacterData>(hero).TeamID;
        return 0;
    }

    public static void InitHeroes()
    {
        if (MatchSimulation.Verified is not { } frame) return;
        int team = ForOfWar.Instance?.teamID ?? 0;
        if ((seen.Value.Made, seen.Value.Team) == (frame.Global.ActivePlayerCount, team)) return;
        (seen.Value.Made, seen.Value.Team) = (frame.Global.ActivePlayerCount, team);
        Heroes.Clear();
        EnemyHeroes.Clear();
        foreach (var hero in frame.With<Score, PlayerData, CharacterData>())
        {
            Heroes.Add(hero);
            if (frame.Get<CharacterData>(hero).TeamID != team) EnemyHeroes.Add(hero);
        }
    }

    /// <summary>As everybody may read it: on the ladder players are 1 to 3 and 4 to 6. Tags in a name do nothing.</summary>
    public static string NameOf(Frame frame, EntityRef hero)
    {
        ref readonly var player = ref frame.Get<PlayerData>(hero);
        return frame.Config.MatchModeType != MatchModeType.LadderMatching ? RichText.Plain(player.Nickname.ToString())
            : MenuManager.Localization("天梯玩家") + Numbers.Of((int)player.Index + (frame.Get<CharacterData>(hero).TeamID == 0 ? 1 : 4));
    }

    /// <summary>What stands for an entity in the scene, or null.</summary>
    public static EntityView? GetEntityTransform(EntityRef entity) => EntityViews.Instance?.Find(entity);
}

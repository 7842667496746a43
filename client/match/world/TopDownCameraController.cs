using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The camera of a match. It follows the local hero, lets the player look around, plays the opening zoom, and moves to
/// the fallen palace at the end.
/// </summary>
public sealed class TopDownCameraController : Component
{
    /// <summary>
    /// Ground units by which the camera moves at full deflection, if the player drags the look-around button in the
    /// corner, or drags the map itself.
    /// </summary>
    const float CornerCameraMoveScale = 120, ScreenCameraMoveScale = 30;

    /// <summary>
    /// Rates per second at which the camera approaches its destination: while the player looks around, and when the
    /// camera moves by itself.
    /// </summary>
    const float CameraMoveInterpolationSpeed = 15, SlowInterpolationSpeed = 2;

    static readonly SingletonComponent<TopDownCameraController> instance = new();
    public static TopDownCameraController? Instance { get => instance.Value; private set => instance.Value = value; }

    /// <summary>Share of the remaining distance that the camera covers per second while it follows the hero.</summary>
    public float InterpolationSpeed = 6;

    /// <summary>
    /// Offset of the camera from the hero. It keeps the hero a little above the middle, clear of the buttons.
    /// </summary>
    public Vector2 BaseOffset = new(0, -.4f);

    /// <summary>Horizontal distance to the hero from which the camera jumps to the hero, in ground units.</summary>
    public float MaxHorizontalOffset = GameData.Map.MaxHorizontalOffset;

    /// <summary>Limits of the camera's Y position, from which fighters in both lanes are visible.</summary>
    const float MinCameraY = 4.3f, MaxCameraY = 7.5f;

    /// <summary>
    /// Y positions of both lanes, the distance within which the camera considers a hero, and the heights of ears and
    /// chin above the feet, in ground units.
    /// </summary>
    const float UpperLane = 10, LowerLane = 0, FighterDistance = 14, EarHeight = 2.3f, ChinHeight = .9f;

    /// <summary>
    /// Heights of the band at the top of the screen and of the area for announcements at the bottom, in canvas units.
    /// The camera keeps heroes out of these two areas.
    /// </summary>
    const float TopBandHeight = 112, BottomBandHeight = 240;

    /// <summary>The highest and lowest Y position of heroes near the camera, smoothed.</summary>
    float highestFighterY = UpperLane, lowestFighterY = LowerLane;

    /// <summary>How much more than usual is visible, in ground units. The practice settings change it.</summary>
    public float ExtraSize;

    /// <summary>The view of the local hero.</summary>
    public EntityView? Target;
    public bool Enabled = true, followCharacter = true;
    bool gameEnded, isZoomInFinished, hasAnnounceWelcome;

    /// <summary>Whether the player is looking around, and whether they have done so since their hero died.</summary>
    bool isMovingCamera, hasLookedAround;

    /// <summary>
    /// Camera centres: where the player began to look around with the button in the corner, where they began to drag
    /// the map, and the point to which the camera is moving.
    /// </summary>
    Vector2 lastCornerCameraPos, lastScreenCameraPos, cameraMovedPos;

    World World => (World)Node;

    float targetOrthographicSize => Math.Min(World.DefaultSize + ExtraSize, World.MaxSize);

    protected override void OnCreate() => Instance = this;

    protected override void OnStart()
    {
        World.OrthographicSize = targetOrthographicSize + 1;
        World.Center = GameData.Map.Start;
        cameraMovedPos = World.Center;
    }

    protected override void OnUpdate(float time)
    {
        if (MatchSimulation.Predicted is { } frame)
            frame.PredictionArea = (new((Fp)(double)World.Center.X, (Fp)(double)World.Center.Y), 100);
    }

    protected override void OnLateUpdate(float time)
    {
        if (!Enabled || MatchSimulation.Verified is not { } frame) return;
        if (frame.Global.Status != GamePlayStatus.Game && !gameEnded && Target == null) return;
        if (!isZoomInFinished) RunOpening(frame, time);
        else if (!gameEnded) World.OrthographicSize = targetOrthographicSize;
        if (gameEnded) MoveTowards(cameraMovedPos, time * SlowInterpolationSpeed);
        else
        {
            UpdateFighterHeights(time);
            FollowCharacter(time);
            if (isMovingCamera) MoveTowards(cameraMovedPos, time * CameraMoveInterpolationSpeed);
            else if (!hasLookedAround && FindFight() is { } fight)
            {
                MoveTowards(FindCameraCenter(fight), time * SlowInterpolationSpeed);
                cameraMovedPos = World.Center;
            }
        }
        World.Center = World.ClampCenter(World.Center);
    }

    void RunOpening(Frame frame, float time)
    {
        if (frame.Global.GameTime >= 5)
        {
            FinishZoom();
            return;
        }
        ZoomIn(time);
        if (hasAnnounceWelcome || MatchSimulation.Session!.IsFastForwarding) return;
        hasAnnounceWelcome = true;
        var welcome = new UEvent(EventTypeName.ANNOUNCE_VOICE, EventAnnounceParam.WELCOME);
        ObjectEventDispatcher.dispatcher.DispatchEvent(welcome, this);
    }

    public void ZoomIn(float time)
    {
        World.OrthographicSize -= time;
        if (World.OrthographicSize < targetOrthographicSize) FinishZoom();
    }

    void FinishZoom()
    {
        World.OrthographicSize = targetOrthographicSize;
        isZoomInFinished = true;
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.MUSIC_BATTLE_TOGGLE), this);
    }

    public void FollowCharacter(float time)
    {
        if (!followCharacter || Target == null) return;
        var aim = FindCameraCenter(Target.Ground);
        if (Math.Abs(Target.Ground.X - World.Center.X) > MaxHorizontalOffset) World.Center = aim;
        else MoveTowards(aim, time * InterpolationSpeed);
    }

    /// <summary>
    /// Returns the camera centre for a hero at this point. As many heroes nearby as possible stay visible.
    /// </summary>
    Vector2 FindCameraCenter(Vector2 ground)
    {
        var aim = ground + BaseOffset;
        float halfHeight = World.LocalSize.Y / 2;
        // From farther up, the announcements would cover the chin of the lowest hero.
        float maxY = lowestFighterY + ((halfHeight - BottomBandHeight) / World.DefaultUnit + ChinHeight) / World.Depth;
        maxY = Math.Clamp(maxY, MinCameraY, MaxCameraY);
        // From farther down, the band at the top would cover the ears of the highest hero.
        float minY = highestFighterY - ((halfHeight - TopBandHeight) / World.DefaultUnit - EarHeight) / World.Depth;
        minY = Math.Clamp(minY, MinCameraY, maxY);
        return new(aim.X, Math.Clamp(aim.Y, minY, maxY));
    }

    void UpdateFighterHeights(float time)
    {
        float highestY = UpperLane, lowestY = LowerLane;
        foreach (var hero in GameManager.Heroes)
        {
            if (FindFighter(hero) is not { } fighter || Math.Abs(fighter.Ground.X - World.Center.X) >= FighterDistance)
                continue;
            highestY = Math.Max(highestY, fighter.Ground.Y);
            lowestY = Math.Min(lowestY, fighter.Ground.Y);
        }
        float share = Math.Min(1, time * SlowInterpolationSpeed);
        highestFighterY = float.Lerp(highestFighterY, highestY, share);
        lowestFighterY = float.Lerp(lowestFighterY, lowestY, share);
    }

    /// <summary>Seconds after the hero's death until the camera moves to a fight.</summary>
    const float DeathWatchTime = 1.5f;

    /// <summary>Maximum distance between the dead hero and the fight, in ground units.</summary>
    const float MaxFightDistance = 24;

    /// <summary>Maximum distance between two heroes that fight each other, in ground units.</summary>
    const float MaxFighterDistance = 8;

    /// <summary>
    /// Returns the position of a team mate's nearest fight while the player waits for their hero to respawn; null if
    /// there is none.
    /// </summary>
    Vector2? FindFight()
    {
        if (Target == null || MatchSimulation.IsWatching || !Target.Has<CharacterData>()) return null;
        ref readonly var localHero = ref Target.Get<CharacterData>();
        if (!localHero.IsDead || localHero.TimeSinceCooldown.ToFloat() < DeathWatchTime) return null;
        Vector2? fight = null;
        float minDistance = float.MaxValue;
        foreach (var teamMate in GameManager.Heroes)
        {
            if (GameManager.EnemyHeroes.Contains(teamMate) || FindFighter(teamMate) is not { } teamMateView) continue;
            foreach (var opponent in GameManager.EnemyHeroes)
            {
                if (FindFighter(opponent) is not { } opponentView
                    || Vector2.Distance(teamMateView.Ground, opponentView.Ground) > MaxFighterDistance) continue;
                var middle = (teamMateView.Ground + opponentView.Ground) / 2;
                float distance = Vector2.Distance(middle, World.Center);
                if (distance >= minDistance || Math.Abs(middle.X - Target.Ground.X) >= MaxFightDistance) continue;
                minDistance = distance;
                fight = middle;
            }
        }
        return fight;
    }

    /// <summary>Returns the view of a hero if it is alive and visible, otherwise null.</summary>
    static EntityView? FindFighter(EntityRef hero)
    {
        var view = GameManager.GetEntityTransform(hero);
        if (view is not CharacterEntityView { LookAlpha: > 0, HasFallen: false }) return null;
        return view.Get<CharacterData>().IsDead ? null : view;
    }

    void MoveTowards(Vector2 target, float share) =>
        World.Center = Vector2.Lerp(World.Center, target, Math.Clamp(share, 0, 1));

    // ---- looking around

    /// <summary>Moves the camera while the player looks around. The first call only remembers the start.</summary>
    /// <param name="x">how far the player drags to the right on the ground; 1 is a full deflection</param>
    /// <param name="y">how far the player drags up; 1 is a full deflection</param>
    /// <param name="fromScreen">whether the player drags the map itself, and not the button in the corner</param>
    public void StartMoveCamera(float x, float y, bool fromScreen)
    {
        if (gameEnded) return;
        if (!isMovingCamera)
        {
            isMovingCamera = true;
            hasLookedAround = true;
            followCharacter = false;
            lastCornerCameraPos = World.Center;
            cameraMovedPos = World.Center;
            return;
        }
        var aim = fromScreen ? lastScreenCameraPos - new Vector2(x, y) * ScreenCameraMoveScale
            : lastCornerCameraPos + new Vector2(x, y) * CornerCameraMoveScale;
        cameraMovedPos = World.ClampCenter(aim);
    }

    /// <summary>Prepares the camera for dragging the map: it begins at the hero.</summary>
    public void StartScreenMoveCamera()
    {
        if (gameEnded) return;
        followCharacter = true;
        isMovingCamera = false;
        hasLookedAround = false;
        cameraMovedPos = Target == null ? World.Center : FindCameraCenter(Target.Ground);
        lastScreenCameraPos = cameraMovedPos;
    }

    /// <summary>Lets the camera follow the hero after the player could drag the map.</summary>
    public void EndScreenMoveCamera()
    {
        if (gameEnded) return;
        followCharacter = true;
        isMovingCamera = false;
    }

    /// <summary>
    /// Called while the player doesn't look around. After dragging the map, the camera stays where it is. Otherwise it
    /// returns to the hero.
    /// </summary>
    public void StopMoveCamera(bool fromScreen)
    {
        if (gameEnded) return;
        followCharacter = !fromScreen;
        if (fromScreen) lastScreenCameraPos = cameraMovedPos;
        else isMovingCamera = false;
    }

    /// <summary>Moves the camera to the fallen palace after the end of the match.</summary>
    public void MoveTowardsBasePos(Vector2 endPoint)
    {
        gameEnded = true;
        cameraMovedPos = endPoint + BaseOffset;
    }
}

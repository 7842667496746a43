using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Follows the local hero, lets the player look around, plays the opening zoom and, at the end, glides to the palace that fell.
/// </summary>
public sealed class TopDownCameraController : Component
{
    const float CornerCameraMoveScale = 120, ScreenCameraMoveScale = 30, CameraMoveInterpolationSpeed = 15, SlowInterpolationSpeed = 2;

    static readonly Living<TopDownCameraController> own = new();
    public static TopDownCameraController? Instance { get => own.Value; private set => own.Value = value; }

    public float InterpolationSpeed = 6;

    /// <summary>The hero stands a little above the middle: the buttons lie below it, and what he fights should not.</summary>
    public Vector2 BaseOffset = new(0, -.4f);
    public float MaxHorizontalOffset = GameData.Map.MaxHorizontalOffset;

    /// <summary>
    /// From here who fights in the other lane is in the picture, and neither below the band at the upper edge nor below the buttons at the
    /// lower one.
    /// </summary>
    const float NearestLook = 4.3f, FarthestLook = 6.5f;

    /// <summary>
    /// A wide picture shows less of the garden from top to bottom: there it looks so high that the band, whose height is in canvas units,
    /// lies on nobody's head in the upper lane.
    /// </summary>
    const float UpperLane = 10, Band = 112, Head = 1.8f;

    /// <summary>So much more than usual is seen; practice may ask for it.</summary>
    public float Farther;

    /// <summary>The local hero's view.</summary>
    public EntityView? Target;
    public bool Enabled = true, followCharacter = true;
    bool gameEnded, isMovingCamera, isZoomInFinished, hasAnnounceWelcome;
    Vector2 lastCornerCameraPos, lastScreenCameraPos, cameraMovedPos;

    World World => (World)Node;

    float targetOrthographicSize => Math.Min(World.RestSize + Farther, World.MostSize);

    protected override void OnCreate() => Instance = this;

    protected override void OnStart()
    {
        World.OrthographicSize = targetOrthographicSize + 1;
        World.Center = cameraMovedPos = GameData.Map.Start;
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
        if (gameEnded) Move(cameraMovedPos, time * SlowInterpolationSpeed);
        else
        {
            FollowCharacter(time);
            if (isMovingCamera) Move(cameraMovedPos, time * CameraMoveInterpolationSpeed);
        }
        World.Center = World.Inside(World.Center);
    }

    void RunOpening(Frame frame, float time)
    {
        if (frame.Global.GameTime >= 5) FinishZoom();
        else
        {
            ZoomIn(time);
            if (hasAnnounceWelcome || MatchSimulation.Session!.IsHurrying) return;
            hasAnnounceWelcome = true;
            ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, EventAnnounceParam.WELCOME), this);
        }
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
        var aim = Over(Target);
        if (Math.Abs(Target.Ground.X - World.Center.X) > MaxHorizontalOffset) World.Center = aim;
        else Move(aim, time * InterpolationSpeed);
    }

    Vector2 Over(EntityView hero)
    {
        var aim = hero.Ground + BaseOffset;
        float clear = UpperLane - ((World.Inner.Y / 2 - Band) / World.RestUnit - Head) / World.Depth;
        return new(aim.X, Math.Clamp(aim.Y, Math.Clamp(clear, NearestLook, FarthestLook), FarthestLook));
    }

    void Move(Vector2 to, float share) => World.Center = Vector2.Lerp(World.Center, to, Math.Clamp(share, 0, 1));

    // ---- looking around

    public void StartMoveCamera(float x, float y, bool fromScreen)
    {
        if (gameEnded) return;
        if (!isMovingCamera)
        {
            (isMovingCamera, followCharacter) = (true, false);
            lastCornerCameraPos = cameraMovedPos = World.Center;
            return;
        }
        var aim = fromScreen ? lastScreenCameraPos - new Vector2(x, y) * ScreenCameraMoveScale
            : lastCornerCameraPos + new Vector2(x, y) * CornerCameraMoveScale;
        cameraMovedPos = World.Inside(aim);
    }

    public void StartScreenMoveCamera()
    {
        if (gameEnded) return;
        (followCharacter, isMovingCamera) = (true, false);
        lastScreenCameraPos = cameraMovedPos = Target == null ? World.Center : Over(Target);
    }

    public void EndScreenMoveCamera()
    {
        if (!gameEnded) (followCharacter, isMovingCamera) = (true, false);
    }

    public void StopMoveCamera(bool fromScreen)
    {
        if (gameEnded) return;
        if (fromScreen) (followCharacter, lastScreenCameraPos) = (false, cameraMovedPos);
        else (followCharacter, isMovingCamera) = (true, false);
    }

    public void MoveTowardsBasePos(Vector2 endPoint)
    {
        gameEnded = true;
        cameraMovedPos = endPoint + BaseOffset;
    }
}

namespace Velmora.Client.Match;

/// <summary>
/// Lets players look around by dragging the map itself, while their hero is dead or they watch a match.
/// </summary>
public sealed partial class InputManager
{
    AnalogStick? cameraScreenMove;                      // an invisible stick that covers the whole screen
    bool isScreenView;                                  // whether the player can drag the map

    AnalogStick ScreenStick => cameraScreenMove ??= CreateControl<AnalogStick>("cameraScreenMove", 0);

    /// <param name="showMask">whether the map is darker, because the hero is dead</param>
    public void StartScreenView(bool showMask)
    {
        if (isScreenView || CustomLayout.isCustomLayout) return;
        isScreenView = true;
        ShowScreenStick(showMask);
        TopDownCameraController.Instance?.StartScreenMoveCamera();
    }

    public void EndScreenView()
    {
        if (!isScreenView) return;
        isScreenView = false;
        ShowScreenStick(false);
        TopDownCameraController.Instance?.EndScreenMoveCamera();
    }

    void ShowScreenStick(bool showMask)
    {
        foreach (var stick in (AnalogStick[])[ScreenStick, cornerMove, cornerMove2]) stick.Release();
        ScreenStick.Node.Visible = isScreenView;
        Node.Find("cameraMask").Visible = showMask;
    }

    void MoveScreen(TopDownCameraController camera)
    {
        var movement = ScreenStick.direction * dragFieldSensitivity;
        if (ScreenStick.isFingerDown)
            camera.StartMoveCamera(GameManager.Instance?.isMirrorFlip == true ? -movement.X : movement.X, movement.Y,
                true);
        else camera.StopMoveCamera(true);
    }
}

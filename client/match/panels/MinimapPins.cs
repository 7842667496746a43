using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The large map. To call their team to a place, players press the place and drag up for an attack, or down for help.
/// </summary>
public sealed class MinimapPins()
    : Panel("bigmap", "bigMap", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    const int ActiveThreshold = 20;                     // minimum length of a drag, in canvas units

    static readonly MapSheet sheet = GameData.Map.BigMap;

    [Id] readonly Node bigMap = null!, OptionsPanel = null!, AttackLabel = null!, DefendLabel = null!, hintTxt = null!;
    [Id("MinimapPins")] readonly Widget map = null!;
    [Id] readonly Widget shade = null!;
    Vector2 pressPosition;

    /// <summary>1 for attack, -1 for defend, 0 for neither.</summary>
    int choice;

    protected override void OnCreate()
    {
        // The map's pivot shows the point sheet.Centre of the garden. The dots are placed relative to the map's middle.
        var middle = new Vector2(.5f) - map.Pivot;
        var dots = bigMap.Add(new Node
        {
            Anchor = map.Anchor, Pivot = new(.5f), Position = map.Position + map.Size * middle, Size = map.Size,
        });
        dots.Attach(new MinimapUI("bigmap", "heroMark") { Sheet = sheet, Offset = map.Size * -middle, Marks = bigMap });
        foreach (var sample in bigMap.Children.Where(k => k.Name == "heroMark").ToArray()) sample.Destroy();
        OptionsPanel.MoveToFront();
        if (MatchSimulation.IsWatching) hintTxt.Visible = false;            // spectators have no team to call
        else map.Touched += Touch;
        Node.Find<Widget>("minimap").Clicked += SetActive;
        shade.Clicked += Close;
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, _ => Widgets.Visible = false);
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void Touch(Touch touch)
    {
        if (touch.Phase == TouchPhase.Down) OnPointerDown(touch.Position);
        else if (touch.Phase == TouchPhase.Move) OnDrag(touch.Position);
        else OnPointerUp(touch.Phase == TouchPhase.Up);
    }

    void OnPointerDown(Vector2 touchPosition)
    {
        pressPosition = touchPosition;
        choice = 0;
        var parent = OptionsPanel.Parent!;
        OptionsPanel.Anchor = Vector2.Zero;
        OptionsPanel.Pivot = new(.5f);
        OptionsPanel.Position = (touchPosition - parent.Bounds.Position) / parent.TotalScale;
        OptionsPanel.Visible = true;
        AttackLabel.Visible = DefendLabel.Visible = false;
    }

    void OnDrag(Vector2 touchPosition)
    {
        float pull = pressPosition.Y - touchPosition.Y;
        choice = Math.Abs(pull) > ActiveThreshold ? Math.Sign(pull) : 0;
        (AttackLabel.Visible, DefendLabel.Visible) = (choice == 1, choice == -1);
    }

    void OnPointerUp(bool isLifted)
    {
        OptionsPanel.Visible = false;
        if (!isLifted || choice == 0) return;
        var gardenPosition = ToGarden(pressPosition);
        var position = new FpVec2((Fp)(double)gardenPosition.X, (Fp)(double)gardenPosition.Y);
        var type = choice < 0 ? PinedMessageType.Defend : PinedMessageType.Attack;
        MatchSimulation.Send(new PinnedMessage { Position = position, Type = type });
        Close();
    }

    Vector2 ToGarden(Vector2 touchPosition)
    {
        var place = map.Bounds;
        // The second team's map is mirrored, but the call is sent with the real position.
        if (GameManager.Instance?.isMirrorFlip == true) touchPosition.X = 2 * place.Middle.X - touchPosition.X;
        var point = (touchPosition - place.Position - place.Size * map.Pivot) / map.TotalScale / sheet.Scale;
        return new Vector2(point.X, -point.Y) + sheet.Centre;
    }
}

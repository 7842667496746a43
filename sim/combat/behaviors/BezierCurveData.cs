using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>An arc that a skill object flies along: to a unit, which may walk on, or to a fixed point.</summary>
public partial struct BezierCurveData
{
    public static readonly Fp ThreeQuarters = (Fp)0.75;

    static readonly FpVec2 Left = new(-1, 0);

    /// <param name="t">how far along the way the arc is drawn aside</param>
    /// <param name="bulge">how far aside</param>
    public void Start(Frame frame, FpVec2 from, FpVec2 to, Fp t, Fp bulge, Fp speed)
    {
        StartPos = from;
        ThirdPointPos = ItemData.GetThirdPointPos(from, to, t, bulge);
        Time = Fp.SafeDiv(FpVec2.Distance(from, to), speed);
        AngleDir = ItemData.GetBezierCurve(frame.DeltaTime, from, ThirdPointPos, to) - from;
    }

    /// <summary>One tick of flight. Once it has arrived, the object stays at its goal.</summary>
    public void Fly(Frame frame, EntityRef entity, FpVec2 end)
    {
        Timer = FpMath.Min(Timer + frame.DeltaTime, Time);
        var flown = Fp.SafeDiv(Timer, Time);
        var place = ItemData.GetBezierCurve(flown, StartPos, ThirdPointPos, end);
        AngleDir = ItemData.ChangeOrientation(10, AngleDir, end - place);
        frame.Get<Transform2D>(entity).Position = place;
        frame.Events.UseBezierCurve(entity, Heading(AngleDir), (1 - flown) * InitialHeight);
    }

    /// <summary>Degrees from the right, counter-clockwise, 0 to 360.</summary>
    static Fp Heading(FpVec2 direction)
    {
        if (direction.X <= 0)
        {
            var fromLeft = ItemData.Degrees(Left, direction);
            return direction.Y <= 0 ? 180 + fromLeft : 180 - fromLeft;
        }
        var fromRight = ItemData.Degrees(FpVec2.Right, direction);
        return direction.Y < 0 ? 360 - fromRight : fromRight;
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

public partial struct BezierCurveData
{
    public static readonly Fp ThreeQuarters = (Fp)0.75;

    /// <summary>Degrees by which the object can turn in a tick.</summary>
    const int MaxTurn = 10;

    static readonly FpVec2 Left = new(-1, 0);

    /// <param name="bendPosition">position along the way, from 0 to 1, at which the arc bends most</param>
    /// <param name="bulge">see <see cref="ItemData.GetThirdPointPos"/></param>
    public void Start(Frame frame, FpVec2 start, FpVec2 end, Fp bendPosition, Fp bulge, Fp speed)
    {
        StartPos = start;
        ThirdPointPos = ItemData.GetThirdPointPos(start, end, bendPosition, bulge);
        Time = Fp.SafeDiv(FpVec2.Distance(start, end), speed);
        AngleDir = ItemData.GetBezierCurve(frame.DeltaTime, start, ThirdPointPos, end) - start;
    }

    /// <summary>Moves the object by one tick. After its arrival it stays at the end of the arc.</summary>
    public void Fly(Frame frame, EntityRef entity, FpVec2 end)
    {
        Timer = FpMath.Min(Timer + frame.DeltaTime, Time);
        var progress = Fp.SafeDiv(Timer, Time);
        var place = ItemData.GetBezierCurve(progress, StartPos, ThirdPointPos, end);
        AngleDir = ItemData.ChangeOrientation(MaxTurn, AngleDir, end - place);
        frame.Get<Transform2D>(entity).Position = place;
        frame.Events.UseBezierCurve(entity, GetAngle(AngleDir), (1 - progress) * InitialHeight);
    }

    /// <summary>Returns the angle in degrees, counter-clockwise from the right, from 0 to 360.</summary>
    static Fp GetAngle(FpVec2 direction)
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

using Velmora.Screen.Drawing;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A unit: it glides, but jumps when it is put somewhere. A hero stands in a ring that tells his side.</summary>
public sealed class CharacterEntityView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    /// <summary>Colour of the ring at the feet; none for other units.</summary>
    public Color? Ring;

    public override void ApplyTransform(in EntityTransform to)
    {
        if (!IsAlive) return;
        Ground = Has<CharacterData>() && Get<CharacterData>().IsTeleport ? to.UninterpolatedPosition : to.Position + to.ErrorCorrection;
    }

    internal override void DrawGround(Painter painter)
    {
        if (Ring is not { } colour || LookAlpha <= 0 || Player!.Alpha <= 0 || painter.Book.Piece("foot_ring") is not { } piece) return;
        float size = World.Unit / 62;
        var at = World.ToCanvas(Ground) + World.Place.At;
        Vector2 half = new Vector2(58, 34) * size;
        painter.Picture(painter.Book.Whole(piece, painter.K), new Box(at.X - half.X, at.Y - half.Y, half.X * 2, half.Y * 2), colour * (LookAlpha * Player.Alpha));
    }
}

/// <summary>The light that carries a hero home never glides.</summary>
public sealed class RecallEntityView(EntityRef entity, EntityPrototype prototype) : PooledEntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform to) => Ground = to.UninterpolatedPosition;
}

using Velmora.Screen.Drawing;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>
/// A unit: it glides, but jumps when it is put somewhere. A hero stands in a ring that tells his side; another ring shows
/// whom the local hero strikes.
/// </summary>
public sealed class CharacterEntityView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    public UnitType Type { get; } = MatchSimulation.Predicted?.Get<CharacterData>(entity).Type ?? default;

    /// <summary>Where the match has it, and how far beside that it is shown.</summary>
    internal Vector2 Spot, Aside;

    /// <summary>Everybody knows where towers and palaces stand: the fog hides only what happens to them.</summary>
    public override float BodyAlpha => Type is UnitType.Tower or UnitType.Base ? 1 : LookAlpha;

    public override void ApplyTransform(in EntityTransform to)
    {
        if (!IsAlive) return;
        Spot = Has<CharacterData>() && Get<CharacterData>().IsTeleport ? to.UninterpolatedPosition : to.Position + to.ErrorCorrection;
        Ground = Spot + Aside;
    }

    internal override void DrawGround(Painter painter)
    {
        if (LookAlpha <= 0 || Player!.Alpha <= 0 || !Has<CharacterData>()) return;
        ref readonly var unit = ref Get<CharacterData>();
        if (unit.IsDead) return;
        if (unit.Type is UnitType.Tower or UnitType.Base) Component<RangeWarningUI>()?.Draw(painter);
        var colours = UISettings.Default;
        if (World.Target == Entity) DrawRing(painter, "foot_ring", colours.TargetColor, unit.Type switch { UnitType.Minion => .8f, UnitType.Tower => 2.2f, UnitType.Base => 3, _ => 1.25f });
        if (unit.Type != UnitType.Hero) return;
        if (GameManager.IsLocalPlayer(Entity, true))
        {
            Indicator.Instance?.Draw(painter);
            DrawRing(painter, "foot_ring_own", Color.White, 1);
        }
        else DrawRing(painter, "foot_ring", unit.TeamID == ForOfWar.Instance?.teamID ? colours.HeroFriendTeamHealthColor : colours.HeroEnemyTeamHealthColor, 1);
    }

    void DrawRing(Painter painter, string name, Color tint, float scale)
    {
        if (painter.Book.Piece(name) is not { } piece) return;
        var size = piece.Rect!.Value.Size * (World.Unit / 62 * scale);
        painter.Picture(painter.Book.Whole(piece, painter.K), new Box(World.ToCanvas(Ground) + World.Place.At - size / 2, size), tint * (LookAlpha * Player!.Alpha));
    }
}

/// <summary>The light that carries a hero home never glides.</summary>
public sealed class RecallEntityView(EntityRef entity, EntityPrototype prototype) : PooledEntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform to) => Ground = to.UninterpolatedPosition;
}

using Velmora.Screen.Drawing;
using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A unit: it glides, but jumps when it is put somewhere. A hero stands in a ring that tells his side.</summary>
public sealed class CharacterEntityView(EntityRef entity, EntityPrototype prototype) : EntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform to)
    {
        if (!IsAlive) return;
        Ground = Has<CharacterData>() && Get<CharacterData>().IsTeleport ? to.UninterpolatedPosition : to.Position + to.ErrorCorrection;
    }

    internal override void DrawGround(Painter painter)
    {
        float alpha = LookAlpha * Player!.Alpha;
        if (alpha <= 0 || !Has<PlayerData>()) return;
        ref readonly var unit = ref Get<CharacterData>();
        if (unit.IsDead) return;
        bool isOwn = GameManager.IsLocalPlayer(Entity, true), isFriend = unit.TeamID == ForOfWar.Instance?.teamID;
        if (painter.Book.Piece(isOwn ? "foot_ring_own" : "foot_ring") is not { } piece) return;
        var colours = UISettings.Default;
        var tint = isOwn ? Color.White : isFriend ? colours.HeroFriendTeamHealthColor : colours.HeroEnemyTeamHealthColor;
        var size = piece.Rect!.Value.Size * (World.Unit / 62);
        painter.Picture(painter.Book.Whole(piece, painter.K), new Box(World.ToCanvas(Ground) + World.Place.At - size / 2, size), tint * alpha);
    }
}

/// <summary>The light that carries a hero home never glides.</summary>
public sealed class RecallEntityView(EntityRef entity, EntityPrototype prototype) : PooledEntityView(entity, prototype)
{
    public override void ApplyTransform(in EntityTransform to) => Ground = to.UninterpolatedPosition;
}

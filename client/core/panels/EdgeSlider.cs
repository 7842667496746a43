namespace Velmora.Client.Core;

/// <summary>
/// Slides widgets at the edges of the screen in and out. Widgets in the middle, and those that fill the screen, don't
/// move.
/// </summary>
public sealed class EdgeSlider(IReadOnlyList<Node> nodes)
{
    readonly (Node Node, Vector2 Offset)[] movingNodes = [.. nodes
        .Select(static node => (Node: node, Offset: OffsetToOutside(node)))
        .Where(static moved => moved.Offset != Vector2.Zero)];
    float currentShare;

    /// <param name="share">
    /// 0 for the normal position, 1 for outside the screen. Other code may move the widgets between two calls.
    /// </param>
    public void Shift(float share)
    {
        foreach (var (node, offset) in movingNodes) node.Position += offset * (share - currentShare);
        currentShare = share;
    }

    static Vector2 OffsetToOutside(Node node)
    {
        if (node.Grow == Vector2.One) return default;
        if (node.Anchor.X != .5f && node.Grow.X == 0)
            return new((node.Size.X + Math.Abs(node.Position.X)) * (node.Anchor.X * 2 - 1), 0);
        if (node.Anchor.Y != .5f && node.Grow.Y == 0)
            return new(0, (node.Size.Y + Math.Abs(node.Position.Y)) * (node.Anchor.Y * 2 - 1));
        return default;
    }
}

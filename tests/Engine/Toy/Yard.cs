/*
 * Supplies tests with a small match world: game rules with one fixed map, two component kinds and
 * no commands. A test builds it with the systems it wants to run, calls NewFrame for a first frame
 * and places bodies there with AddUnit. The map is static, so yards share it, and player input is
 * dropped. CreateSystems hands out the very array given to the constructor, so a system that keeps
 * state carries it from one call to the next.
 */
using System.Runtime.CompilerServices;

namespace Velmora.Engine.Tests.Toy;

/// <summary>
/// An empty yard of 20 by 10 units, to which tests add bodies. A wall in the middle separates the left half from the
/// right one. Paths lead around the upper end of the wall.
/// </summary>
public sealed class Yard(params GameSystem[] systems) : GameRules
{
    static readonly FpVec2[] edge = [new(0, 0), new(20, 0), new(20, 10), new(0, 10)];
    static readonly FpVec2[] wall = [new(9, 1), new(11, 1), new(11, 7), new(9, 7)];

    /// <summary>
    /// The third ground polygon, x 9 to 11 and y 7 to 10, joins the two halves above the wall. The
    /// strip below the wall, y 0 to 1, belongs to no polygon.
    /// </summary>
    static readonly MapAsset map = new()
    {
        Walls = new([edge, wall]),
        Ground = new(
            [
                new(0, 0), new(9, 0), new(9, 10), new(0, 10),
                new(11, 0), new(20, 0), new(20, 10), new(11, 10), new(9, 7), new(11, 7)
            ],
            [[0, 1, 2, 3], [4, 5, 6, 7], [8, 9, 7, 2]], [0, 0, 0]),
    };

    public override IReadOnlyList<ComponentKind> Components { get; } =
        [ComponentKind.Of<Critter>(), ComponentKind.Of<HFSMAgent>()];
    public override Type Globals => typeof(ToyGlobals);
    public override int GlobalsSize => Unsafe.SizeOf<ToyGlobals>();
    public override IReadOnlyList<Func<INetworkMessage>> Commands { get; } = [];
    public override INetworkMessage NewRecord() => new ToyPlayer();
    public override GameSystem[] CreateSystems() => systems;
    public override void SetInput(Frame frame, int slot, UInt128 input) { }
    public override MapAsset FindMap(Frame frame) => map;

    public Frame NewFrame(Assets? assets = null) =>
        new MatchSetup(this, assets ?? new Assets(), new object(), 1, 1).FirstFrame();

    public static EntityRef AddUnit(Frame frame, Fp x, Fp y, Fp radius, ContactReports reports = ContactReports.None,
        bool isTrigger = false)
    {
        var entity = frame.Create();
        frame.Add(entity, new Transform2D { Position = new(x, y) });
        frame.Add(entity, new PhysicsCollider2D
        {
            Kind = BodyKind.Dynamic, Radius = radius, Layer = 1, Enabled = true, IsTrigger = isTrigger,
            Reports = reports
        });
        return entity;
    }
}

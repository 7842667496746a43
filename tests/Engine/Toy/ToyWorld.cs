/*
 * Defines the rules of a small match that puts the engine under load: entities, lists, signals,
 * commands, records, events and random numbers. Populate creates the first critters. In the ticks
 * that follow, contacts from the physics system reach Walking as signals, Births and Deaths change
 * the population, and Census reports it. The systems keep their state in the frame and draw from
 * the frame's generator, so equal setups and inputs give equal checksums. Setup and CreateInput
 * supply the tests with matches and random player actions.
 */
using System.Runtime.CompilerServices;

namespace Velmora.Engine.Tests.Toy;

/// <summary>
/// A few hundred critters that move, collide, spawn and die. They use everything in the engine that a match uses.
/// </summary>
public sealed class ToyWorld : GameRules
{
    public const int PlayerCount = 3;

    public override IReadOnlyList<ComponentKind> Components { get; } = [ComponentKind.Of<Critter>()];
    public override Type Globals => typeof(ToyGlobals);
    public override int GlobalsSize => Unsafe.SizeOf<ToyGlobals>();
    public override IReadOnlyList<Func<INetworkMessage>> Commands { get; } = [() => new BirthCommand()];
    public override INetworkMessage NewRecord() => new ToyPlayer();

    /// <summary>
    /// Census stays outside the group "Life" because it has to run while the group is disabled, to
    /// enable it again.
    /// </summary>
    public override GameSystem[] CreateSystems() =>
        [new PhysicsSystem2D(), new SystemGroup("Life", new Births(), new Walking(), new Deaths()), new Census()];

    /// <summary>
    /// The cast requires both types to have the same size, 16 bytes. Another field in ToyInput
    /// would make it throw.
    /// </summary>
    public override void SetInput(Frame frame, int slot, UInt128 input) =>
        frame.Globals<ToyGlobals>().Inputs[slot] = Unsafe.BitCast<UInt128, ToyInput>(input);

    public override void Populate(Frame frame)
    {
        // Deaths opens this list, so it must exist before the first tick.
        frame.Globals<ToyGlobals>().DeadCritters = frame.NewList<EntityRef>();
        // The first three critters belong to the players in slots 0 to 2; the other 197 have no
        // player.
        for (int i = 0; i < 200; i++) CreateCritter(frame, i < PlayerCount ? i : -1);
    }

    public static MatchSetup Setup(int seed) => new(new ToyWorld(), new Assets(), new object(), PlayerCount, seed);

    /// <summary>Returns a random input of a player, sometimes with a command or a new record.</summary>
    public static SlotTick CreateInput(Random random, int slot) => new()
    {
        Input = CreatePush(random),
        Command = random.Next(40) == 0 ? new BirthCommand { Count = random.Next(1, 4) } : null,
        Record = random.Next(60) == 0 ? CreatePlayer(random) : null,
        Flags = (byte)(random.Next(50) == 0 ? SlotTick.NotPresent : 0),
    };

    /// <summary>
    /// Packs the push in the same layout that SetInput unpacks.
    /// </summary>
    static UInt128 CreatePush(Random random)
    {
        var x = Fp.FromRaw(random.Next(-65536, 65536));
        var y = Fp.FromRaw(random.Next(-65536, 65536));
        return Unsafe.BitCast<ToyInput, UInt128>(new() { Push = new(x, y) });
    }

    static ToyPlayer CreatePlayer(Random random) =>
        new() { Name = "player " + random.Next(9), Strength = random.Next(1, 5) };

    internal static void CreateCritter(Frame frame, int slot)
    {
        var entity = frame.Create();
        // Taken by reference from the frame, so that the draws advance the generator that is part
        // of the match state.
        ref var random = ref frame.Random;
        frame.Add(entity, new Transform2D { Position = new(random.Next(-30, 30), random.Next(-15, 15)) });
        frame.Add(entity, new PhysicsCollider2D
        {
            Kind = BodyKind.Dynamic, Radius = (Fp)0.5, Layer = 1, Enabled = true, IsTrigger = true,
            Reports = ContactReports.Enter | ContactReports.Stay,
        });
        // Adding the component triggers Births.OnAdded, which creates the list of contact ticks. A
        // player's critter gets a million seconds to live, far more than a test runs; others get
        // between 2 and 20.
        frame.Add(entity, new Critter
        {
            Slot = slot,
            LifeTime = slot >= 0 ? 1_000_000 : random.Next((Fp)2, 20),
            Speed = new(random.Next(-2, (Fp)2), random.Next(-2, (Fp)2)),
        });
        // The critters from Populate are counted and announced as well, which is why tests
        // subtract 200.
        frame.Globals<ToyGlobals>().BirthCount++;
        frame.Raise(new EventBorn { Critter = entity });
    }

    sealed class Births : GameSystem, ISignalOnComponentAdded<Critter>, ISignalOnComponentRemoved<Critter>,
        ISignalOnPlayerDataSet
    {
        public void OnAdded(Frame frame, EntityRef entity, ref Critter critter) =>
            critter.ContactTicks = frame.NewList<int>(2);
        /// <summary>
        /// Adds the critter's contacts to the global count while its list can still be opened.
        /// </summary>
        public void OnRemoved(Frame frame, EntityRef entity, ref Critter critter) =>
            frame.Globals<ToyGlobals>().Bumps += frame.Open(critter.ContactTicks).Count;

        public void OnPlayerDataSet(Frame frame, int slot)
        {
            // The random bonus of 0 to 2 makes the result depend on the generator's state when the
            // record arrives. The received record is left unchanged.
            if (frame.GetRecord(slot) is ToyPlayer player)
                frame.SetRecord(slot, new ToyPlayer
                {
                    Name = player.Name, Strength = player.Strength + frame.Random.Next(0, 3)
                });
        }

        public override void Update(Frame frame)
        {
            for (int slot = 0; slot < frame.PlayerCount; slot++)
                if (frame.GetPlayerCommand(slot) is BirthCommand birth)
                    for (int i = 0; i < birth.Count; i++) CreateCritter(frame, -1);
            // Adds at most one critter in a tick, so a population far below 150 recovers
            // gradually.
            if (frame.Globals<ToyGlobals>().BirthCount - frame.Globals<ToyGlobals>().DeathCount < 150)
                CreateCritter(frame, -1);
        }
    }

    sealed class Walking : GameSystem, ISignalOnTriggerEnter2D, ISignalOnTrigger2D
    {
        public override void Update(Frame frame)
        {
            foreach (var entity in frame.With<Transform2D, Critter>())
            {
                ref var critter = ref frame.Get<Critter>(entity);
                ref var transform = ref frame.Get<Transform2D>(entity);
                // Slot -1 must not be used as an index, so critters without a player get no push.
                var push = critter.Slot < 0 ? default : frame.Globals<ToyGlobals>().Inputs[critter.Slot].Push;
                // Until a player has a record, the push applies unscaled.
                if (critter.Slot >= 0 && frame.GetRecord(critter.Slot) is ToyPlayer player) push *= player.Strength;
                transform.Position += (critter.Speed + push) * frame.DeltaTime;
                if (FpMath.Abs(transform.Position.X) > 30) critter.Speed.X = -critter.Speed.X;
                if (FpMath.Abs(transform.Position.Y) > 15) critter.Speed.Y = -critter.Speed.Y;
            }
        }

        public void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info)
        {
            // Both bodies of a contact get their own call, so only info.Entity is changed here.
            if (!frame.Has<Critter>(info.Entity)) return;
            ref var critter = ref frame.Get<Critter>(info.Entity);
            frame.Open(critter.ContactTicks).Add(frame.Tick);
            // Each contact draws from the shared generator. If contacts were reported in another
            // order, critters would turn differently and the checksums would differ.
            critter.Speed = critter.Speed.Rotate(frame.Random.Next(Fp.Zero, 3));
        }

        /// <summary>
        /// A pair that stays in touch adds two in each tick, one for each body.
        /// </summary>
        public void OnTrigger2D(Frame frame, in TriggerInfo2D info) => frame.Globals<ToyGlobals>().Bumps++;
    }

    sealed class Deaths : GameSystem
    {
        public override void Update(Frame frame)
        {
            ref var globals = ref frame.Globals<ToyGlobals>();
            foreach (var entity in frame.With<Critter>())
            {
                ref var critter = ref frame.Get<Critter>(entity);
                critter.Age += frame.DeltaTime;
                // A critter dies when its lifetime is over or when it has recorded 40 contacts.
                if (critter.Age < critter.LifeTime && frame.Open(critter.ContactTicks).Count < 40) continue;
                // Players keep their critters. Clearing the list starts the count of contacts
                // again from 0.
                if (critter.Slot >= 0)
                {
                    frame.Open(critter.ContactTicks).Clear();
                    continue;
                }
                frame.Open(globals.DeadCritters).Add(entity);
                // Keeps the list short: the 51st entry empties it, including the critter just
                // added.
                if (frame.Open(globals.DeadCritters).Count > 50) frame.Open(globals.DeadCritters).Clear();
                // Triggers Births.OnRemoved, which still reads the critter's contact list.
                frame.Destroy(entity);
                globals.DeathCount++;
            }
        }
    }

    /// <summary>
    /// Reports the number of living critters in each verified tick. Every hundred ticks, it disables the group "Life"
    /// for one tick. In that tick, no critter is born, moves or dies.
    /// </summary>
    sealed class Census : GameSystem
    {
        public override void Update(Frame frame)
        {
            // Switching comes before the check for verified ticks, because predicted ticks must
            // disable and enable the group too.
            if (frame.Tick % 100 == 0) frame.Disable<SystemGroup>();
            if (frame.Tick % 100 == 1) frame.Enable<SystemGroup>();
            if (!frame.IsVerified) return;
            ref var globals = ref frame.Globals<ToyGlobals>();
            // Predicted ticks never get here, so this count differs between frames stepped as
            // verified and as predicted.
            globals.VerifiedTicks++;
            frame.Raise(new EventCounted { LivingCritters = globals.BirthCount - globals.DeathCount });
        }
    }
}

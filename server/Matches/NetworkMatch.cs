using System.Security.Cryptography;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// A match that runs on this machine. Each packet holds all closed ticks that the client hasn't confirmed, so nothing is asked
/// for again, and what has come for the next ones, so that a lost packet or two ticks in one delay hardly a press. Lives on the
/// thread of its <see cref="RelayPort"/>.
/// </summary>
/// <param name="wait">The first tick waits so many ticks for players who aren't there yet.</param>
/// <param name="isMoved">The match has begun on a machine that is gone: the players know how far it has come.</param>
sealed class NetworkMatch(string id, byte[] key, int players, int wait, bool isMoved, Action<Action> onThread, ILogger log)
{
    public const int HelloBytes = Pass.Bytes + 4 + RelayPackets.SignatureBytes;

    const int Second = RelayPackets.TicksPerSecond, LongestLonely = 120 * Second;

    /// <summary>Ticks for who knows what happened: a long match is a megabyte, and goes up a thin line. Its last second is there at once.</summary>
    const int LongestAnswer = 15 * Second, LongestRest = 2 * Second;

    const int InputBytes = 4 + 16;
    const int Piece = 2000;     // ticks, for those who come late
    const int MostSaying = 5 * RelayPackets.MostSaid, PauseOfSaying = 15;       // at once, and the ticks for each in the long run, as the relay takes them
    const int LargestCommand = 160, LargestChoice = 16;       // bytes: a message of 31 characters; a hero and what he wears
    const int LargestHistory = 4 << 20;         // the ticks of some hours

    static readonly MatchRules rules = new();

    /// <summary>Ticks: who goes in the last second has seen the end, and whose line breaks may come back to it.</summary>
    const int Farewell = Second, Absence = 60 * Second;

    readonly List<Guest> guests = [];
    readonly List<Guest> coming = [];           // they haven't answered yet
    readonly int[] seen = new int[Frame.MaxPlayers];                    // how many ticks each player is known to have
    readonly int[] saying = new int[Frame.MaxPlayers];                  // what was looked up for each, however often he came, and no tick has made good yet
    readonly bool[] hasLeft = new bool[Frame.MaxPlayers];
    readonly HashSet<string> used = [];
    readonly HashSet<int> expected = [];        // who has been here and didn't say goodbye
    readonly NetDataWriter packet = new(), early = new();
    SignedTicks ticks = new(rules, key);
    SignedTicks? told;                          // by a player, and more than is known here
    Task<SignedTicks?>? saved;
    Relay? relay;
    int age, lonely, awaited;

    public string Id => id;

    /// <summary>How often it had changed its machine when it came to this one.</summary>
    public int Moves { get; init; }

    /// <summary>Null: nothing follows from how it ends.</summary>
    public Referee? Referee { get; init; }

    /// <summary>Where its ticks outlive this server; null: nowhere.</summary>
    public SavedTicks? Saved { get; init; }

    /// <summary>False: it has been left for so long that it is only to be judged.</summary>
    public bool IsAwaited { get; init; } = true;

    /// <summary>It has begun before, and nobody has come for it since.</summary>
    public bool IsForsaken => isMoved && relay == null;

    /// <summary>Who has a seat, as the match knows him before he has said anything.</summary>
    public IReadOnlyList<RuntimePlayer> People { get; init; } = [];

    /// <summary>Makes of what a player chooses, one after the other, the records of him that all see.</summary>
    public required Func<Guest, IReadOnlyList<PlayerChoice>, Task<RuntimePlayer[]>> Admit { get; init; }

    /// <summary>What he has paid into the pot so far.</summary>
    public required Func<Guest, Task<int>> Paid { get; init; }

    /// <summary>All have left, or nobody has been here for long. Before it begins the others may still be on their way.</summary>
    public bool IsOver => guests.Count == 0 && (ticks.Log.Count > 0 && expected.Count == 0 || lonely > LongestLonely);

    /// <summary>It had begun before, and nobody has told what happened: no one can judge it.</summary>
    public bool IsForgotten => isMoved && ticks.Log.Count == 0;

    public bool HasWritten(ReadOnlySpan<byte> pass) => Pass.IsGenuine(pass, key);

    /// <summary>Each pass serves once.</summary>
    public bool Admits(ReadOnlySpan<byte> pass) => used.Add(Convert.ToHexString(pass[..Pass.Bytes]));

    /// <summary>He has a pass. Whether he is where his packet seems to come from nobody knows.</summary>
    public void Enter(LiteNetPeer peer, Pass pass, ReadOnlySpan<byte> hello)
    {
        var guest = new Guest(this, peer, pass)
            { Has = BitConverter.ToInt32(hello[Pass.Bytes..]), Signature = hello[(Pass.Bytes + 4)..].ToArray() };
        peer.Tag = guest;
        SendAway(coming, guest.IsSame);
        coming.Add(guest);
        Ask(guest);
    }

    void Ask(Guest guest)
    {
        packet.Reset();
        packet.Put((byte)FromRelay.WhoIsThere);
        packet.Put(guest.Number);
        guest.Peer.Send(packet, DeliveryMethod.Unreliable);
    }

    /// <summary>For each answer he gets one question, which isn't longer, until it is right.</summary>
    void Meet(Guest guest, ReadOnlySpan<byte> answer)
    {
        if (answer.SequenceEqual(RelayPackets.Here(guest.Number))) Seat(guest);
        else if (answer.Length > sizeof(ulong)) Ask(guest);
    }

    void Seat(Guest guest)
    {
        coming.Remove(guest);
        SendAway(guests, guest.IsSame);
        guests.Add(guest);
        if (guest.Slot >= 0)
        {
            expected.Add(guest.Slot);
            Volatile.Write(ref hasLeft[guest.Slot], false);
        }
        if (relay != null) Welcome(guest);
    }

    public void Leave(Guest guest, bool isForGood)
    {
        coming.Remove(guest);
        if (guests.Remove(guest) && isForGood) Forget(guest.Slot);
    }

    /// <summary>Whoever is sent away leaves at once, whatever his line does.</summary>
    static void SendAway(List<Guest> among, Predicate<Guest> who)
    {
        foreach (var guest in among.FindAll(who))
        {
            among.Remove(guest);
            guest.Peer.Disconnect();
        }
    }

    void Forget(int slot)
    {
        if (expected.Remove(slot)) Volatile.Write(ref hasLeft[slot], true);
    }

    /// <summary>Whether a player has ever been there. From any thread.</summary>
    public bool HasCome(int slot) => Volatile.Read(ref seen[slot]) > 0;

    /// <summary>
    /// Whether a player was there when so many ticks were closed, or only his line wasn't. What bots did after a server's end nobody has to
    /// see. From any thread.
    /// </summary>
    public bool HasSeen(int slot, int count) =>
        Volatile.Read(ref seen[slot]) + (Volatile.Read(ref hasLeft[slot]) ? Farewell : Absence) >= (IsForsaken ? ticks.Log.Count : count);

    public void Dismiss(int slot)
    {
        Forget(slot);
        SendAway(guest => guest.Slot == slot);
    }

    public void DismissWatcher(string player) => SendAway(guest => guest.Slot < 0 && guest.Player == player);

    void SendAway(Predicate<Guest> who)
    {
        SendAway(guests, who);
        SendAway(coming, who);
    }

    /// <summary>It is over here, and goes on nowhere else.</summary>
    public void End()
    {
        SendAway(static _ => true);
        if (ticks.Log.Count > 0) Referee?.Finish(ticks.Log);
        else Saved?.Delete();
    }

    public void Close()
    {
        Referee?.Leave();
        Saved?.Delete();
        SendAway(static _ => true);
    }

    public void Tick()
    {
        lonely = guests.Count == 0 ? lonely + 1 : 0;
        for (int slot = 0; slot < players && ticks.Log.Count % PauseOfSaying == 0; slot++) saying[slot] = Math.Max(saying[slot] - 1, 0);
        if (relay == null)
        {
            if (isMoved && !Remembers()) return;
            if (guests.Count > 0) age++;
            if (age > wait || guests.Count(g => g.Slot >= 0) == players) Begin();
            return;
        }
        relay.Close();
        ticks.Sign();
        Referee?.Hear(ticks.Log);
        Saved?.Add(ticks);
        if (ticks.Log.Count % RelayPackets.TicksTogether != 0) return;
        Foresee();
        foreach (var guest in guests) Send(guest);
    }

    // ---- the beginning

    /// <summary>What lies on this machine's disk is read beside the ticks of the others.</summary>
    bool Remembers()
    {
        if (saved == null && Saved != null) saved = Saved.Read(rules, key);
        if (saved is { IsCompleted: false }) return false;
        if (saved?.Result is { } was && ticks != was) Take(was);
        return true;
    }

    /// <summary>Whoever has a seat may come back to it.</summary>
    void Take(SignedTicks was)
    {
        ticks = was;
        for (int slot = 0; slot < seen.Length; slot++)
        {
            Volatile.Write(ref seen[slot], Math.Max(seen[slot], was.Heard[slot]));
            if (IsAwaited && slot < players) expected.Add(slot);
        }
    }

    /// <summary>
    /// Players who say that they know more are all asked, and the match waits for them once: some say so and are silent, as often as they
    /// come.
    /// </summary>
    void Begin()
    {
        var known = told ?? ticks;
        Guest[] witnesses = isMoved ? [.. guests.Where(guest => guest.Slot >= 0 && guest.Has > known.Log.Count)] : [];
        if (witnesses.Length == 0 || awaited++ > (known.Log.Count > 0 ? LongestRest : LongestAnswer))
        {
            Go(known);
            return;
        }
        foreach (var witness in witnesses.Where(static witness => !witness.IsAsked))
        {
            witness.IsAsked = true;
            witness.Peer.Send([(byte)FromRelay.WhatWas, .. BitConverter.GetBytes(ticks.Log.Count)], DeliveryMethod.ReliableOrdered);
        }
    }

    void Hear(Guest guest, NetDataReader packet)
    {
        if (!guest.IsAsked || relay != null || guest.HasSpoken) return;
        guest.HasSpoken = Next(packet) == 0;
        guest.Told.Write(packet.GetRemainingBytesSpan());
        if (guest.Told.Length > LargestHistory) throw new InvalidDataException("no match is so long");
        if (!guest.HasSpoken) return;
        byte[] said = guest.Told.ToArray();
        guest.Told = new();
        if (said.Length < RelayPackets.SignatureBytes) throw new InvalidDataException("the history isn't signed");
        byte[] signature = said[..RelayPackets.SignatureBytes], all = [.. ticks.Log.Between(0, ticks.Log.Count), .. said[RelayPackets.SignatureBytes..]];
        Task.Run(() =>                              // a long match takes a tenth of a second: the others don't wait for it
        {
            var proven = SignedTicks.Read(rules, key, signature, all);
            onThread(() =>
            {
                guest.Has = proven?.Log.Count ?? 0;
                if (guest.Has > (told ?? ticks).Log.Count) told = proven;
            });
        });
    }

    void Go(SignedTicks from)
    {
        if (ticks != from) Take(from);
        relay = new(rules, log: ticks.Log) { People = People };
        foreach (var guest in guests) Welcome(guest);
    }

    void Welcome(Guest guest)
    {
        guest.Confirmed = guest.Promised = ticks.Agrees(guest.Has, guest.Signature) ? guest.Has : 0;
        if (guest.Slot >= 0) relay!.Forget(guest.Slot);
        packet.Reset();
        packet.Put((byte)FromRelay.Welcome);
        packet.Put(guest.Confirmed);
        packet.Put(ticks.Log.Count);
        guest.Peer.Send(packet, DeliveryMethod.ReliableOrdered);
    }

    // ---- the ticks

    /// <summary>What has come for the next ticks, for all guests alike.</summary>
    void Foresee()
    {
        early.Reset();
        foreach (var (slot, tick, input) in relay!.Early())
        {
            early.Put((byte)slot);
            early.Put(tick);
            early.Put((ulong)input);
            early.Put((ulong)(input >> 64));
        }
    }

    /// <summary>
    /// What fits into no single packet goes a way on which nothing gets lost. The ticks after that don't wait for it: one player's words hold
    /// up nobody's match.
    /// </summary>
    void Send(Guest guest)
    {
        int from = Math.Max(guest.Confirmed, guest.Promised), to = ticks.Log.Count;
        if (from - guest.Confirmed >= Piece) return;
        int left = guest.Peer.GetMaxSinglePacketSize(DeliveryMethod.Unreliable) - ticks.Log.Between(from, to).Length - 7 - RelayPackets.SignatureBytes;
        bool isSmall = left >= 0;
        if (!isSmall) guest.Promised = to = Math.Min(to, from + Piece);
        packet.Reset();
        packet.Put((byte)FromRelay.Ticks);
        packet.Put(from);
        packet.Put((sbyte)Math.Clamp(guest.Slot < 0 ? 0 : relay!.Margin(guest.Slot), sbyte.MinValue, sbyte.MaxValue));
        var next = early.AsReadOnlySpan()[..(early.Length <= left ? early.Length : 0)];
        packet.Put((byte)(next.Length / RelayPackets.EarlyBytes));
        packet.Put(next);
        packet.Put(ticks.Log.Between(from, to));
        packet.Put(ticks.Signature(to));
        guest.Peer.Send(packet, isSmall ? DeliveryMethod.Unreliable : DeliveryMethod.ReliableOrdered);
    }

    public void Receive(Guest guest, NetDataReader packet)
    {
        if (coming.Contains(guest)) Meet(guest, packet.GetRemainingBytesSpan());
        else For(guest, () => Take(guest, packet));
    }

    /// <summary>
    /// Whatever is done with something that a guest has said, now or later, is done in here: it can fail for him alone. Thrown
    /// any further it would end the match of all, or take others' packets with it.
    /// </summary>
    void For(Guest guest, Action what)
    {
        if (!guests.Contains(guest)) return;
        try { what(); }
        catch (Exception fault)
        {
            // To find out where in the code it was takes longer than a tick.
            Task.Run(() => log.LogWarning(ServerLog.ByPlayers, fault, "a player of match {Match} sent something damaged and is sent away", id));
            guest.Peer.Tag = null;
            Leave(guest, isForGood: false);
            guest.Peer.Disconnect();
        }
    }

    void Take(Guest guest, NetDataReader packet)
    {
        var kind = (ToRelay)Next(packet);
        if (kind > ToRelay.Here) throw new InvalidDataException("no packet begins so");
        if (kind == ToRelay.History) Hear(guest, packet);
        if (relay == null) return;
        if (kind == ToRelay.Inputs) TakeInputs(guest, packet);
        else if (guest.Slot < 0) return;
        else if (kind is ToRelay.Command or ToRelay.Record)
        {
            int type = Next(packet), tick = packet.AvailableBytes >= 4 ? packet.GetInt() : throw new InvalidDataException("it names no tick");
            if (kind == ToRelay.Command) TakeCommand(guest, Read(packet, rules.Commands[type](), LargestCommand), tick);
            else if (type == 0) LookUp(guest, Read(packet, new PlayerChoice(), LargestChoice));
        }
    }

    void TakeCommand(Guest guest, IWire said, int tick)
    {
        if (said is RaiseCommand) LookUp(guest, said, tick);
        else relay!.Command(guest.Slot, said, tick, isCall: said is InputMessageCommand or PinnedMessage);
    }

    /// <summary>
    /// What it means stands in his account. Nothing is passed over: a game that says more than games do is sent away, and says again what no
    /// tick has.
    /// </summary>
    void LookUp(Guest guest, IWire said, int tick = 0)
    {
        if (saying[guest.Slot] == MostSaying) throw new InvalidDataException("no game says so much at once");
        saying[guest.Slot]++;
        guest.Said.Add((said, tick));
        if (!guest.IsLookedUp) LookUp(guest);
    }

    /// <summary>Whatever he says meanwhile is looked up together, and once.</summary>
    void LookUp(Guest guest)
    {
        var said = guest.Said;
        (guest.Said, guest.IsLookedUp) = ([], true);
        PlayerChoice[] choices = [.. said.Select(static one => one.Said).OfType<PlayerChoice>()];
        Task.Run(async () =>                        // a database that is a file answers on the thread that asks
        {
            var looking = Look();
            await Task.WhenAny(looking);
            onThread(() => For(guest, () => Say(looking.GetAwaiter().GetResult())));
        });

        async Task<(RuntimePlayer[] Records, int Paid)> Look() =>
            (choices.Length > 0 ? await Admit(guest, choices) : [], choices.Length < said.Count ? await Paid(guest) : 0);

        // All see the stakes on the scoreboard. One that isn't paid raises nothing, but has its tick: his game counts what has arrived.
        void Say((RuntimePlayer[] Records, int Paid) found)
        {
            int next = 0;
            foreach (var (thing, tick) in said)
                if (thing is not RaiseCommand raise) relay!.Record(guest.Slot, found.Records[next++]);
                else relay!.Command(guest.Slot, raise.RaiseCount <= found.Paid ? raise : new RaiseCommand(), tick);
            guest.IsLookedUp = false;
            if (guest.Said.Count > 0) LookUp(guest);
        }
    }

    void TakeInputs(Guest guest, NetDataReader packet)
    {
        if (packet.AvailableBytes % InputBytes != 4) throw new InvalidDataException("this is no list of inputs");
        int has = packet.GetInt();
        if (has <= ticks.Log.Count) guest.Confirmed = Math.Max(guest.Confirmed, has);
        if (guest.Slot < 0) return;
        Volatile.Write(ref seen[guest.Slot], guest.Confirmed);
        while (packet.AvailableBytes > 0)
        {
            int tick = packet.GetInt();
            ulong low = packet.GetULong(), high = packet.GetULong();
            relay!.Input(guest.Slot, tick, new(high, low));
        }
    }

    /// <summary>The reader itself may go on into what stood there before.</summary>
    static byte Next(NetDataReader packet) => packet.AvailableBytes > 0 ? packet.GetByte() : throw new InvalidDataException("the packet ends too early");

    static IWire Read(NetDataReader packet, IWire thing, int most) => packet.AvailableBytes <= most ? BitStream.Read(thing, packet.GetRemainingBytesSpan())
        : throw new InvalidDataException($"{packet.AvailableBytes} bytes are more than a {thing.GetType().Name} has");
}

/// <summary>Somebody who is connected to a match.</summary>
sealed class Guest(NetworkMatch match, LiteNetPeer peer, Pass pass)
{
    public NetworkMatch Match => match;
    public LiteNetPeer Peer => peer;

    /// <summary>His account.</summary>
    public string Player => pass.Player;

    /// <summary>-1: only watches.</summary>
    public int Slot => pass.Slot;

    /// <summary>Whoever can say it gets what is sent to him.</summary>
    public ulong Number { get; } = BitConverter.ToUInt64(RandomNumberGenerator.GetBytes(sizeof(ulong)));

    /// <summary>An older line of his, to the same seat.</summary>
    public bool IsSame(Guest other) => other.Player == Player && other.Slot == Slot;

    /// <summary>How many ticks he had when he came, and their signature.</summary>
    public int Has;
    public required byte[] Signature;

    /// <summary>What he has told so far of what happened on the machine before, and whether that was all.</summary>
    public MemoryStream Told = new();
    public bool IsAsked, HasSpoken;

    /// <summary>What he has said that his account has to prove, and whether something before it is being looked up.</summary>
    public List<(IWire Said, int Tick)> Said = [];
    public bool IsLookedUp;

    /// <summary>How many ticks he has, and how many once the pieces arrive that can't get lost.</summary>
    public int Confirmed, Promised;
}

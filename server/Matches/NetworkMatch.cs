using System.Security.Cryptography;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// A match that runs on this server. Each packet contains all closed ticks that the client hasn't confirmed, so nothing is requested again. It also
/// contains the known inputs of the next ticks, so that one or two lost packets hardly delay a key press. Use it only on the thread of its
/// <see cref="RelayPort"/>.
/// </summary>
/// <param name="wait">How many ticks the first one waits for missing players.</param>
/// <param name="isMoved">Whether the match has begun on a server that is gone. The players know how far it has come.</param>
sealed class NetworkMatch(string id, byte[] key, int players, int wait, bool isMoved, Action<Action> onThread, ILogger log)
{
    public const int HelloBytes = Pass.Bytes + 4 + RelayPackets.SignatureBytes;

    const int Second = RelayPackets.TicksPerSecond, LongestLonely = 120 * Second;

    /// <summary>
    /// Ticks to wait for players who know what happened. A long match is a megabyte, which takes time to upload; its last second arrives at once.
    /// </summary>
    const int LongestAnswer = 15 * Second, LongestRest = 2 * Second;

    const int InputBytes = 4 + 16;
    const int Piece = 2000;     // ticks per packet for players who come late
    const int MostSaying = 5 * RelayPackets.MostSaid, PauseOfSaying = 15;       // choices and raises at once, and ticks for each further one
    const int LargestCommand = 160, LargestChoice = 16;       // bytes: a message of 31 characters; a hero with skin and heirlooms
    const int LargestHistory = 4 << 20;         // bytes: the ticks of some hours

    static readonly MatchRules rules = new();

    /// <summary>
    /// Ticks before the end. A player who leaves within the first, or loses the connection within the second, still counts as present.
    /// </summary>
    const int Farewell = Second, Absence = 60 * Second;

    readonly List<Guest> guests = [];
    readonly List<Guest> coming = [];           // they haven't confirmed their address yet
    readonly int[] seen = new int[Frame.MaxPlayers];                    // how many ticks each player is known to have
    readonly int[] saying = new int[Frame.MaxPlayers];                  // choices and raises that count towards each player's limit, also after they reconnect
    readonly bool[] hasLeft = new bool[Frame.MaxPlayers];
    readonly HashSet<string> used = [];
    readonly HashSet<int> expected = [];        // slots of players who may return
    readonly NetDataWriter packet = new(), early = new();
    SignedTicks ticks = new(rules, key);
    SignedTicks? told;                          // by a player, if it is more than this server knows
    Task<SignedTicks?>? saved;
    Relay? relay;
    int age, lonely, awaited;

    public string Id => id;

    /// <summary>How often the match had moved to another server when it came to this one.</summary>
    public int Moves { get; init; }

    /// <summary>Determines the result; null: the match has no consequences.</summary>
    public Referee? Referee { get; init; }

    /// <summary>Saves the ticks, so that they outlive this server; null: they aren't saved.</summary>
    public SavedTicks? Saved { get; init; }

    /// <summary>False if the players have been gone for so long that the match only needs a result.</summary>
    public bool IsAwaited { get; init; } = true;

    /// <summary>Whether the match has begun on another server and nobody has come for it since.</summary>
    public bool IsForsaken => isMoved && relay == null;

    /// <summary>The players with a seat, before they have chosen anything.</summary>
    public IReadOnlyList<RuntimePlayer> People { get; init; } = [];

    /// <summary>Turns a player's choices, in their order, into the records that all players see.</summary>
    public required Func<Guest, IReadOnlyList<PlayerChoice>, Task<RuntimePlayer[]>> Admit { get; init; }

    /// <summary>Returns what the player has paid into the pot so far.</summary>
    public required Func<Guest, Task<int>> Paid { get; init; }

    /// <summary>Whether all players have left, or nobody has been here for long. Before the match begins others may still be on their way.</summary>
    public bool IsOver => guests.Count == 0 && (ticks.Log.Count > 0 && expected.Count == 0 || lonely > LongestLonely);

    /// <summary>Whether the match has begun on another server and nobody knows what happened, so it can't have a result.</summary>
    public bool IsForgotten => isMoved && ticks.Log.Count == 0;

    public bool HasWritten(ReadOnlySpan<byte> pass) => Pass.IsGenuine(pass, key);

    /// <summary>Uses up a pass. Returns false if it was used before.</summary>
    public bool Admits(ReadOnlySpan<byte> pass) => used.Add(Convert.ToHexString(pass[..Pass.Bytes]));

    /// <summary>Accepts a connection with a valid pass. Its IP address may still be forged.</summary>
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

    /// <summary>
    /// Handles a packet before the address is confirmed. Each wrong response gets one question, which is no longer than the response.
    /// </summary>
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

    /// <summary>Removes players at once, without waiting for their connections to close.</summary>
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

    /// <summary>Returns whether the player has ever been there. Can be called on any thread.</summary>
    public bool HasCome(int slot) => Volatile.Read(ref seen[slot]) > 0;

    /// <summary>
    /// Returns whether the player was there when this many ticks were closed, or had only lost the connection. Players needn't have
    /// seen what bots did after a server's end. Can be called on any thread.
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

    /// <summary>Ends the match. It doesn't continue on another server.</summary>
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

    /// <summary>Reads the saved ticks from this server's disk, without holding up other matches. Returns false until that is done.</summary>
    bool Remembers()
    {
        if (saved == null && Saved != null) saved = Saved.Read(rules, key);
        if (saved is { IsCompleted: false }) return false;
        if (saved?.Result is { } was && ticks != was) Take(was);
        return true;
    }

    /// <summary>Continues from earlier ticks. Players with a seat may return to it.</summary>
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
    /// Starts the match. All players who claim to know more ticks are asked for them. The match waits for them only once, because some claim it each
    /// time they come and never respond.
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
        if (guest.Told.Length > LargestHistory) throw new InvalidDataException("the history is too long");
        if (!guest.HasSpoken) return;
        byte[] said = guest.Told.ToArray();
        guest.Told = new();
        if (said.Length < RelayPackets.SignatureBytes) throw new InvalidDataException("the history isn't signed");
        byte[] signature = said[..RelayPackets.SignatureBytes], all = [.. ticks.Log.Between(0, ticks.Log.Count), .. said[RelayPackets.SignatureBytes..]];
        Task.Run(() =>                              // checking a long match takes a tenth of a second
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

    /// <summary>Collects the inputs that have arrived for the next ticks. They are the same for all players.</summary>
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
    /// Sends the ticks that a client lacks. If they don't fit into a single packet, they are sent reliably, and later ticks don't wait for them: one
    /// player's data holds up nobody's match.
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
    /// Runs everything that handles a player's data, now or later. If it fails, only this player is disconnected. An exception outside would end the
    /// match for all players, or lose the packets of others.
    /// </summary>
    void For(Guest guest, Action what)
    {
        if (!guests.Contains(guest)) return;
        try { what(); }
        catch (Exception fault)
        {
            // Finding the line in the code takes longer than a tick.
            Task.Run(() => log.LogWarning(ServerLog.ByPlayers, fault, "A player in match {Match} sent an invalid packet and was disconnected", id));
            guest.Peer.Tag = null;
            Leave(guest, isForGood: false);
            guest.Peer.Disconnect();
        }
    }

    void Take(Guest guest, NetDataReader packet)
    {
        var kind = (ToRelay)Next(packet);
        if (kind > ToRelay.Here) throw new InvalidDataException("unknown kind of packet");
        if (kind == ToRelay.History) Hear(guest, packet);
        if (relay == null) return;
        if (kind == ToRelay.Inputs) TakeInputs(guest, packet);
        else if (guest.Slot < 0) return;
        else if (kind is ToRelay.Command or ToRelay.Record)
        {
            int type = Next(packet), tick = packet.AvailableBytes >= 4 ? packet.GetInt() : throw new InvalidDataException("the packet names no tick");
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
    /// Checks a choice or a raise against the player's account. Nothing is dropped: a client that sends more than the game does is disconnected, and
    /// then sends again what no tick contains.
    /// </summary>
    void LookUp(Guest guest, IWire said, int tick = 0)
    {
        if (saying[guest.Slot] == MostSaying) throw new InvalidDataException("too many choices and raises at once");
        saying[guest.Slot]++;
        guest.Said.Add((said, tick));
        if (!guest.IsLookedUp) LookUp(guest);
    }

    /// <summary>Checks everything that the player has sent meanwhile, with a single query.</summary>
    void LookUp(Guest guest)
    {
        var said = guest.Said;
        (guest.Said, guest.IsLookedUp) = ([], true);
        PlayerChoice[] choices = [.. said.Select(static one => one.Said).OfType<PlayerChoice>()];
        Task.Run(async () =>                        // SQLite blocks the calling thread
        {
            var looking = Look();
            await Task.WhenAny(looking);
            onThread(() => For(guest, () => Say(looking.GetAwaiter().GetResult())));
        });

        async Task<(RuntimePlayer[] Records, int Paid)> Look() =>
            (choices.Length > 0 ? await Admit(guest, choices) : [], choices.Length < said.Count ? await Paid(guest) : 0);

        // Everybody sees the stakes on the scoreboard. An unpaid raise raises nothing but still gets its tick, because the client counts what has
        // arrived.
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
        if (packet.AvailableBytes % InputBytes != 4) throw new InvalidDataException("invalid list of inputs");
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

    /// <summary>Reads a byte. The reader itself might continue into data of an earlier packet.</summary>
    static byte Next(NetDataReader packet) => packet.AvailableBytes > 0 ? packet.GetByte() : throw new InvalidDataException("the packet ends too early");

    static IWire Read(NetDataReader packet, IWire thing, int most) => packet.AvailableBytes <= most ? BitStream.Read(thing, packet.GetRemainingBytesSpan())
        : throw new InvalidDataException($"{packet.AvailableBytes} bytes are too many for a {thing.GetType().Name}");
}

/// <summary>A client that is connected to a match.</summary>
sealed class Guest(NetworkMatch match, LiteNetPeer peer, Pass pass)
{
    public NetworkMatch Match => match;
    public LiteNetPeer Peer => peer;

    /// <summary>The player's account ID.</summary>
    public string Player => pass.Player;

    /// <summary>-1 for spectators.</summary>
    public int Slot => pass.Slot;

    /// <summary>A random number. A client that can return it receives what is sent to its address.</summary>
    public ulong Number { get; } = BitConverter.ToUInt64(RandomNumberGenerator.GetBytes(sizeof(ulong)));

    /// <summary>Whether the other connection has the same player and seat.</summary>
    public bool IsSame(Guest other) => other.Player == Player && other.Slot == Slot;

    /// <summary>The number of ticks that the client had when it connected, and their signature.</summary>
    public int Has;
    public required byte[] Signature;

    /// <summary>What the client has sent of the match's history on an earlier server, whether it was asked, and whether that was all.</summary>
    public MemoryStream Told = new();
    public bool IsAsked, HasSpoken;

    /// <summary>The choices and raises to check against the account, and whether earlier ones are being checked.</summary>
    public List<(IWire Said, int Tick)> Said = [];
    public bool IsLookedUp;

    /// <summary>The number of ticks that the client has, and that it will have once the reliable packets arrive.</summary>
    public int Confirmed, Promised;
}

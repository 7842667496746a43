using System.Security.Cryptography;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Server;

/// <summary>
/// A match that runs on this server. Sixty times a second, it closes a tick: the players' inputs for this tick are then
/// final. Each packet to a client contains all closed ticks that the client hasn't confirmed, so clients needn't
/// request lost packets. It also contains the inputs that have arrived for later ticks, so that one or two lost packets
/// hardly delay a key press. Use this class only on the thread of the match's <see cref="RelayPort"/>.
/// </summary>
/// <param name="startDelay">How many ticks the match waits for missing players before it begins.</param>
/// <param name="isMoved">
/// Whether the match began on a server that has stopped: another one, or this one before a restart. The clients may
/// have ticks that this server lacks.
/// </param>
sealed class NetworkMatch(string id, byte[] key, int playerCount, int startDelay, bool isMoved, Action<Action> enqueue,
    ILogger log)
{
    const int Second = RelayPackets.TicksPerSecond;

    /// <summary>Ticks after which a match ends if no player is connected.</summary>
    const int MaxTicksAlone = 120 * Second;

    /// <summary>Maximum ticks to wait for a history that this server lacks. It may be a megabyte.</summary>
    const int MaxHistoryWait = 15 * Second;

    /// <summary>Maximum ticks to wait if only the end of the history is missing.</summary>
    const int MaxHistoryRestWait = 2 * Second;

    /// <summary>Ticks after its result at which a match ends, even if players are still connected.</summary>
    const int MaxTicksAfterResult = 5 * 60 * Second;

    /// <summary>Ticks after which a match ends in any case.</summary>
    const int MaxTicks = 3 * 60 * 60 * Second;

    /// <summary>Maximum choices, and raises of the stake, that a player can send at once.</summary>
    const int MaxRecentChoices = 5 * RelayPackets.MaxCommandsAhead;

    const int TicksPerChoice = 15;                  // until a player can send one more choice or raise
    const int ChoiceType = 0;                       // the only type of record that clients send
    const int MaxCommandBytes = 160;                // such as a chat message of 31 characters
    const int MaxChoiceBytes = 16;                  // a hero, a skin and heirlooms
    const int InputBytes = 4 + 16;                  // a tick number and an input
    const int ChallengeBytes = 1 + sizeof(ulong);   // the kind of packet, and the number to return
    const int TicksHeaderBytes = 7;                 // kind of packet, first tick, margin, number of early inputs
    const int TicksPerHistoryPacket = 2000;         // ticks per packet for players who join late
    const int MaxHistoryBytes = 4 << 20;            // enough for some hours

    static readonly MatchRules rules = new();

    /// <summary>Ticks before the end at which a player may leave and still counts as present.</summary>
    const int LeaveTolerance = Second;

    /// <summary>Ticks before the end at which a player may lose the connection and still counts as present.</summary>
    const int DisconnectTolerance = 60 * Second;

    readonly List<MatchClient> clients = [];
    readonly List<MatchClient> unconfirmedClients = [];           // clients that haven't confirmed their address
    // How many ticks each player is known to have received.
    readonly int[] knownTicks = new int[Frame.MaxPlayers];
    // Choices and raises that each player has sent lately, also before they reconnected.
    readonly int[] recentChoices = new int[Frame.MaxPlayers];
    readonly bool[] hasLeft = new bool[Frame.MaxPlayers];
    readonly HashSet<string> usedPasses = [];
    // Slots of players who haven't left the match. They may still connect, or return.
    readonly HashSet<int> awaitedSlots = [.. Enumerable.Range(0, playerCount)];
    readonly NetDataWriter packet = new(), earlyInputs = new();
    SignedTicks ticks = new(rules, key);
    SignedTicks? claimedTicks;                          // from a player who has more ticks than this server
    Task<SignedTicks?>? loadedTicks;
    Relay? relay;                                       // null until the match begins
    int startWaitTicks, ticksAlone, ticksAfterResult, historyWaitTicks;
    bool isTimeUp, isExpired;
    volatile bool isClosed;

    public string Id => id;

    /// <summary>How often the match had moved to another server when it came to this one.</summary>
    public int Moves { get; init; }

    /// <summary>Determines the result; null if the match has no consequences.</summary>
    public ServerSimulation? Simulation { get; init; }

    /// <summary>Saves the ticks, so that the match can continue after a restart; null if they aren't saved.</summary>
    public SavedTicks? SavedTicks { get; init; }

    /// <summary>False if the players have been gone for so long that the match only needs a result.</summary>
    public bool IsAwaited { get; init; } = true;

    /// <summary>Whether the match began on a server that has stopped, and hasn't continued on this one.</summary>
    public bool IsAbandoned => isMoved && relay == null;

    /// <summary>The players with a seat, before they have chosen anything.</summary>
    public IReadOnlyList<RuntimePlayer> InitialPlayers { get; init; } = [];

    /// <summary>Turns a player's choices, in their order, into the records that all players see.</summary>
    public required Func<MatchClient, IReadOnlyList<PlayerChoice>, Task<RuntimePlayer[]>> ApplyChoices { get; init; }

    /// <summary>Returns what the player has paid into the pot so far.</summary>
    public required Func<MatchClient, Task<int>> GetPaidStake { get; init; }

    /// <summary>
    /// Whether the match has expired, nobody is left who may return, or nobody has been connected for a long time.
    /// </summary>
    public bool IsOver
    {
        get
        {
            if (isExpired) return true;
            if (clients.Count > 0) return false;
            bool hasBegun = ticks.Log.Count > 0;
            bool mayPlayersReturn = IsAwaited && awaitedSlots.Count > 0;
            return hasBegun && !mayPlayersReturn || ticksAlone > MaxTicksAlone;
        }
    }

    /// <summary>
    /// Called once when the match should end although players are connected. The handler calls <see cref="Expire"/>
    /// when nobody can return any more.
    /// </summary>
    public Action? TimeUp { get; init; }

    public void Expire() => isExpired = true;

    /// <summary>
    /// Whether the match has been closed and its simulation is over, so it costs nothing. Can be called on any thread.
    /// </summary>
    public bool IsFinished => isClosed && Simulation?.IsOver != false;

    /// <summary>
    /// Whether the match began on a server that has stopped, and this one has none of its ticks. Then it can't have a
    /// result.
    /// </summary>
    public bool HasLostHistory => isMoved && ticks.Log.Count == 0;

    /// <summary>Uses up a pass.</summary>
    /// <returns>The cipher for the connection, or null if the pass is forged or was used before.</returns>
    public PacketCipher? UsePass(ReadOnlySpan<byte> pass)
    {
        string passText = Convert.ToHexString(pass);
        if (usedPasses.Contains(passText) || !MatchPass.IsGenuine(pass, key)) return null;
        usedPasses.Add(passText);
        return new(MatchPass.DerivePacketKey(pass, key), isRelay: true);
    }

    /// <summary>
    /// Accepts a connection with a valid pass. Its IP address may be forged until the client has confirmed it.
    /// </summary>
    public void Accept(LiteNetPeer peer, MatchPass pass, ReadOnlySpan<byte> hello)
    {
        var client = new MatchClient(this, peer, pass)
        {
            TicksOnArrival = BitConverter.ToInt32(hello), Signature = hello[4..].ToArray()
        };
        peer.Tag = client;
        Disconnect(unconfirmedClients, client.HasSameSeat);
        unconfirmedClients.Add(client);
        SendChallenge(client);
    }

    void SendChallenge(MatchClient client)
    {
        packet.Reset();
        packet.Put((byte)FromRelay.AddressChallenge);
        packet.Put(client.Challenge);
        client.Peer.Send(packet, DeliveryMethod.Unreliable);
    }

    /// <summary>
    /// Handles a packet before the client's address is confirmed. After a wrong response, the server sends the
    /// challenge again. The challenge is never longer than the response. Otherwise attackers could use the server to
    /// flood a forged address.
    /// </summary>
    void HandleChallengeResponse(MatchClient client, ReadOnlySpan<byte> response)
    {
        if (response.SequenceEqual(RelayPackets.BuildAddressProof(client.Challenge))) ConfirmClient(client);
        else if (response.Length >= ChallengeBytes) SendChallenge(client);
    }

    void ConfirmClient(MatchClient client)
    {
        unconfirmedClients.Remove(client);
        Disconnect(clients, client.HasSameSeat);
        clients.Add(client);
        if (client.Slot >= 0)
        {
            awaitedSlots.Add(client.Slot);
            Volatile.Write(ref hasLeft[client.Slot], false);
        }
        if (relay != null) Welcome(client);
    }

    public void Leave(MatchClient client, bool isPermanent)
    {
        unconfirmedClients.Remove(client);
        if (clients.Remove(client) && isPermanent) RemoveAwaited(client.Slot);          // does nothing for spectators
    }

    /// <summary>Removes players at once, without waiting for their connections to close.</summary>
    static void Disconnect(List<MatchClient> clientList, Predicate<MatchClient> condition)
    {
        foreach (var client in clientList.FindAll(condition))
        {
            clientList.Remove(client);
            client.Peer.Disconnect();
        }
    }

    void RemoveAwaited(int slot)
    {
        if (awaitedSlots.Remove(slot)) Volatile.Write(ref hasLeft[slot], true);
    }

    /// <summary>Returns whether the player has ever received a tick. Can be called on any thread.</summary>
    public bool HasJoined(int slot) => Volatile.Read(ref knownTicks[slot]) > 0;

    /// <summary>
    /// Returns whether the player was present when this many ticks were closed. Players who had only just left or lost
    /// the connection count as present. If no player continued the match after its server stopped, later ticks don't
    /// count. Can be called on any thread.
    /// </summary>
    public bool HasSeen(int slot, int tickCount)
    {
        int seenTicks = Volatile.Read(ref knownTicks[slot]);
        int tolerance = Volatile.Read(ref hasLeft[slot]) ? LeaveTolerance : DisconnectTolerance;
        int requiredTicks = IsAbandoned ? ticks.Log.Count : tickCount;
        return seenTicks + tolerance >= requiredTicks;
    }

    public void RemovePlayer(int slot)
    {
        RemoveAwaited(slot);
        Disconnect(client => client.Slot == slot);
    }

    public void RemoveSpectator(string accountId) =>
        Disconnect(client => client.Slot < 0 && client.AccountId == accountId);

    void Disconnect(Predicate<MatchClient> condition)
    {
        Disconnect(clients, condition);
        Disconnect(unconfirmedClients, condition);
    }

    /// <summary>Ends the match. It doesn't continue on another server.</summary>
    public void End()
    {
        if (ticks.Log.Count == 0)
        {
            Close();
            return;
        }
        isClosed = true;
        Disconnect(static _ => true);
        Simulation?.FinishWithBots(ticks.Log);
    }

    /// <summary>Closes the match without a result, because it has none or continues on another server.</summary>
    public void Close()
    {
        isClosed = true;
        Simulation?.Abandon();
        SavedTicks?.Delete();
        Disconnect(static _ => true);
    }

    public void Tick()
    {
        ticksAlone = clients.Count == 0 ? ticksAlone + 1 : 0;
        if (Simulation?.IsDecided == true)
        {
            ticksAfterResult++;
            awaitedSlots.RemoveWhere(slot => !HasJoined(slot));          // nobody can join a decided match
        }
        if (!isTimeUp && (ticksAfterResult > MaxTicksAfterResult || ticks.Log.Count > MaxTicks))
        {
            isTimeUp = true;
            TimeUp?.Invoke();
        }
        if (ticks.Log.Count % TicksPerChoice == 0)
            for (int slot = 0; slot < playerCount; slot++) recentChoices[slot] = Math.Max(recentChoices[slot] - 1, 0);
        if (relay == null)
        {
            if (isMoved && !TryLoadSavedTicks()) return;
            if (clients.Count > 0) startWaitTicks++;
            if (startWaitTicks > startDelay || clients.Count(static client => client.Slot >= 0) == playerCount)
                TryBegin();
            return;
        }
        relay.CloseTick();
        ticks.Sign();
        Simulation?.AddTicks(ticks.Log);
        SavedTicks?.Add(ticks);
        if (ticks.Log.Count % RelayPackets.TicksPerSend != 0) return;
        CollectEarlyInputs();
        foreach (var client in clients) Send(client);
    }

    // ---- the beginning

    /// <summary>
    /// Reads the saved ticks from this server's disk, without delaying other matches. Returns false until they have
    /// been read.
    /// </summary>
    bool TryLoadSavedTicks()
    {
        if (loadedTicks == null && SavedTicks != null) loadedTicks = SavedTicks.Read(rules, key);
        if (loadedTicks is { IsCompleted: false }) return false;
        // This method runs in each tick until the match begins, but continues from the saved ticks once.
        if (loadedTicks?.Result is { } earlierTicks && ticks != earlierTicks) ContinueFrom(earlierTicks);
        return true;
    }

    void ContinueFrom(SignedTicks earlierTicks)
    {
        ticks = earlierTicks;
        for (int slot = 0; slot < knownTicks.Length; slot++)
            Volatile.Write(ref knownTicks[slot], Math.Max(knownTicks[slot], earlierTicks.LastInputTicks[slot]));
    }

    /// <summary>
    /// Starts the match. If clients claim to have more ticks than this server, the server first requests these ticks.
    /// The total wait is limited, because a client could make such a claim at each connection and never respond.
    /// </summary>
    void TryBegin()
    {
        var longestTicks = claimedTicks ?? ticks;
        MatchClient[] sources = isMoved
            ? [.. clients.Where(client => client.Slot >= 0 && client.TicksOnArrival > longestTicks.Log.Count)] : [];
        int maxWait = longestTicks.Log.Count > 0 ? MaxHistoryRestWait : MaxHistoryWait;
        if (sources.Length == 0 || historyWaitTicks > maxWait)
        {
            StartFrom(longestTicks);
            return;
        }
        historyWaitTicks++;
        foreach (var source in sources.Where(static source => !source.IsHistoryRequested))
        {
            source.IsHistoryRequested = true;
            byte[] request = [(byte)FromRelay.HistoryRequest, .. BitConverter.GetBytes(ticks.Log.Count)];
            source.Peer.Send(request, DeliveryMethod.ReliableOrdered);
        }
    }

    void ReceiveHistory(MatchClient client, NetDataReader packet)
    {
        if (!client.IsHistoryRequested || relay != null || client.HasSentHistory) return;
        bool isLastPart = ReadByte(packet) == 0;
        client.HasSentHistory = isLastPart;
        client.ReceivedHistory.Write(packet.GetRemainingBytesSpan());
        if (client.ReceivedHistory.Length > MaxHistoryBytes) throw new InvalidDataException("the history is too long");
        if (!isLastPart) return;
        byte[] history = client.ReceivedHistory.ToArray();
        client.ReceivedHistory = new();
        if (history.Length < RelayPackets.SignatureBytes) throw new InvalidDataException("the history isn't signed");
        byte[] signature = history[..RelayPackets.SignatureBytes];
        byte[] allTicks = [.. ticks.Log.Between(0, ticks.Log.Count), .. history[RelayPackets.SignatureBytes..]];
        Task.Run(() =>                              // checking a long match takes a tenth of a second
        {
            var verifiedTicks = SignedTicks.Read(rules, key, signature, allTicks);
            enqueue(() =>
            {
                // From now on only ticks that are proved count. Without any, the match no longer waits for this client.
                client.TicksOnArrival = verifiedTicks?.Log.Count ?? 0;
                if (client.TicksOnArrival > (claimedTicks ?? ticks).Log.Count) claimedTicks = verifiedTicks;
            });
        });
    }

    void StartFrom(SignedTicks earlierTicks)
    {
        if (ticks != earlierTicks) ContinueFrom(earlierTicks);
        relay = new(rules, log: ticks.Log) { PlayerRecords = InitialPlayers };
        foreach (var client in clients) Welcome(client);
    }

    void Welcome(MatchClient client)
    {
        bool isGenuine = ticks.Verify(client.TicksOnArrival, client.Signature);
        client.ConfirmedTicks = isGenuine ? client.TicksOnArrival : 0;
        client.PromisedTicks = client.ConfirmedTicks;
        if (client.Slot >= 0) relay!.DropQueued(client.Slot);           // the client sends its pending commands again
        packet.Reset();
        packet.Put((byte)FromRelay.Welcome);
        packet.Put(client.ConfirmedTicks);
        packet.Put(ticks.Log.Count);
        client.Peer.Send(packet, DeliveryMethod.ReliableOrdered);
    }

    // ---- the ticks

    /// <summary>Collects the inputs that have arrived for the next ticks. They are the same for all players.</summary>
    void CollectEarlyInputs()
    {
        earlyInputs.Reset();
        foreach (var (slot, tick, input) in relay!.GetEarlyInputs())
        {
            earlyInputs.Put((byte)slot);
            earlyInputs.Put(tick);
            earlyInputs.Put((ulong)input);
            earlyInputs.Put((ulong)(input >> 64));
        }
    }

    /// <summary>
    /// Sends the ticks that a client lacks. If they don't fit into a single packet, they are sent reliably, and later
    /// packets contain only newer ticks.
    /// </summary>
    void Send(MatchClient client)
    {
        int firstTick = Math.Max(client.ConfirmedTicks, client.PromisedTicks);
        // The client first has to confirm the part that was sent reliably.
        if (firstTick - client.ConfirmedTicks >= TicksPerHistoryPacket) return;
        int endTick = ticks.Log.Count;
        int maxBytes = client.Peer.GetMaxSinglePacketSize(DeliveryMethod.Unreliable);
        int freeBytes = maxBytes - TicksHeaderBytes - ticks.Log.Between(firstTick, endTick).Length
            - RelayPackets.SignatureBytes;
        bool fitsPacket = freeBytes >= 0;
        if (!fitsPacket)
        {
            endTick = Math.Min(endTick, firstTick + TicksPerHistoryPacket);
            client.PromisedTicks = endTick;
        }
        packet.Reset();
        packet.Put((byte)FromRelay.Ticks);
        packet.Put(firstTick);
        int margin = client.Slot < 0 ? 0 : relay!.GetMargin(client.Slot);
        packet.Put((sbyte)Math.Clamp(margin, sbyte.MinValue, sbyte.MaxValue));
        int earlyBytes = earlyInputs.Length <= freeBytes ? earlyInputs.Length : 0;
        var inputs = earlyInputs.AsReadOnlySpan()[..earlyBytes];
        packet.Put((byte)(inputs.Length / RelayPackets.EarlyInputBytes));
        packet.Put(inputs);
        packet.Put(ticks.Log.Between(firstTick, endTick));
        packet.Put(ticks.GetSignature(endTick));
        client.Peer.Send(packet, fitsPacket ? DeliveryMethod.Unreliable : DeliveryMethod.ReliableOrdered);
    }

    public void Receive(MatchClient client, NetDataReader packet)
    {
        if (unconfirmedClients.Contains(client)) HandleChallengeResponse(client, packet.GetRemainingBytesSpan());
        else HandleSafely(client, () => HandlePacket(client, packet));
    }

    /// <summary>
    /// Runs an action that handles a player's data. If it fails, only this player is disconnected. Without this method,
    /// an exception would end the match for all players, or lose other players' packets.
    /// </summary>
    void HandleSafely(MatchClient client, Action action)
    {
        if (!clients.Contains(client)) return;
        try { action(); }
        catch (Exception exception)
        {
            // Finding the line in the code takes longer than a tick.
            Task.Run(() => log.LogWarning(ServerLog.CausedByPlayers, exception,
                "A player in match {Match} sent an invalid packet and was disconnected", id));
            Leave(client, isPermanent: false);
            client.Peer.Disconnect();
        }
    }

    void HandlePacket(MatchClient client, NetDataReader packet)
    {
        var kind = (ToRelay)ReadByte(packet);
        if (kind > ToRelay.AddressProof) throw new InvalidDataException("unknown kind of packet");
        if (kind == ToRelay.History) ReceiveHistory(client, packet);
        if (relay == null) return;
        if (kind == ToRelay.Inputs) HandleInputs(client, packet);
        else if (client.Slot < 0) return;               // spectators only confirm ticks
        else if (kind is ToRelay.Command or ToRelay.Record)
        {
            int type = ReadByte(packet);
            if (packet.AvailableBytes < 4) throw new InvalidDataException("the packet names no tick");
            int tick = packet.GetInt();
            if (kind == ToRelay.Command)
                HandleCommand(client, Read(packet, rules.Commands[type](), MaxCommandBytes), tick);
            else if (type == ChoiceType) QueueCheck(client, Read(packet, new PlayerChoice(), MaxChoiceBytes));
        }
    }

    void HandleCommand(MatchClient client, INetworkMessage command, int tick)
    {
        if (command is RaiseCommand) QueueCheck(client, command, tick);
        else relay!.ReceiveCommand(client.Slot, command, tick,
            isSignal: command is InputMessageCommand or PinnedMessage);
    }

    /// <summary>
    /// Checks a choice or a raise against the player's account. No message is dropped. A client that sends too many is
    /// disconnected, and repeats those that no tick contains when it reconnects.
    /// </summary>
    void QueueCheck(MatchClient client, INetworkMessage message, int tick = 0)
    {
        if (recentChoices[client.Slot] == MaxRecentChoices)
            throw new InvalidDataException("too many choices and raises at once");
        recentChoices[client.Slot]++;
        client.PendingMessages.Add((message, tick));
        if (!client.IsBeingChecked) CheckPending(client);
    }

    /// <summary>Checks all pending messages of the player with a single query.</summary>
    void CheckPending(MatchClient client)
    {
        var messages = client.PendingMessages;
        client.PendingMessages = [];
        client.IsBeingChecked = true;
        PlayerChoice[] choices = [.. messages.Select(static message => message.Message).OfType<PlayerChoice>()];
        Task.Run(async () =>                        // SQLite blocks the calling thread
        {
            var query = QueryAccount();
            await Task.WhenAny(query);                  // doesn't throw: the match's thread handles exceptions
            enqueue(() => HandleSafely(client, () => ApplyChecked(query.GetAwaiter().GetResult())));
        });

        async Task<(RuntimePlayer[] Records, int Paid)> QueryAccount()
        {
            RuntimePlayer[] records = choices.Length > 0 ? await ApplyChoices(client, choices) : [];
            int paid = choices.Length < messages.Count ? await GetPaidStake(client) : 0;
            return (records, paid);
        }

        // All players see the stakes, so an unpaid raise mustn't count. It is replaced by an empty one, not dropped,
        // because the client counts how many of its commands arrive.
        void ApplyChecked((RuntimePlayer[] Records, int Paid) result)
        {
            int nextRecord = 0;
            foreach (var (message, tick) in messages)
                if (message is RaiseCommand raise)
                    relay!.ReceiveCommand(client.Slot, raise.RaiseCount <= result.Paid ? raise : new RaiseCommand(),
                        tick);
                else
                {
                    relay!.ReceiveRecord(client.Slot, result.Records[nextRecord]);
                    nextRecord++;
                }
            client.IsBeingChecked = false;
            if (client.PendingMessages.Count > 0) CheckPending(client);
        }
    }

    void HandleInputs(MatchClient client, NetDataReader packet)
    {
        // The packet contains the number of received ticks, then the inputs.
        if (packet.AvailableBytes % InputBytes != sizeof(int)) throw new InvalidDataException("invalid list of inputs");
        int receivedTicks = packet.GetInt();
        if (receivedTicks <= ticks.Log.Count) client.ConfirmedTicks = Math.Max(client.ConfirmedTicks, receivedTicks);
        if (client.Slot < 0) return;
        // A client that has restarted has fewer ticks than before, until it has received them again.
        Volatile.Write(ref knownTicks[client.Slot], Math.Max(knownTicks[client.Slot], client.ConfirmedTicks));
        while (packet.AvailableBytes > 0)
        {
            int tick = packet.GetInt();
            ulong low = packet.GetULong(), high = packet.GetULong();
            relay!.ReceiveInput(client.Slot, tick, new(high, low));
        }
    }

    /// <summary>Reads a byte. Without this check, the reader might continue into data of an earlier packet.</summary>
    static byte ReadByte(NetDataReader packet) =>
        packet.AvailableBytes > 0 ? packet.GetByte() : throw new InvalidDataException("the packet ends too early");

    static INetworkMessage Read(NetDataReader packet, INetworkMessage message, int maxBytes)
    {
        if (packet.AvailableBytes > maxBytes)
            throw new InvalidDataException(
                $"{packet.AvailableBytes} bytes are too many for a {message.GetType().Name}");
        return BitStream.Read(message, packet.GetRemainingBytesSpan());
    }
}

/// <summary>A client that is connected to a match.</summary>
sealed class MatchClient(NetworkMatch match, LiteNetPeer peer, MatchPass pass)
{
    public NetworkMatch Match => match;
    public LiteNetPeer Peer => peer;

    /// <summary>The player's account ID.</summary>
    public string AccountId => pass.AccountId;

    /// <summary>-1 for spectators.</summary>
    public int Slot => pass.Slot;

    /// <summary>
    /// A random number that the client must return. This proves that the client's address isn't forged.
    /// </summary>
    public ulong Challenge { get; } = BitConverter.ToUInt64(RandomNumberGenerator.GetBytes(sizeof(ulong)));

    /// <summary>Returns whether the other connection has the same player and seat.</summary>
    public bool HasSameSeat(MatchClient other) => other.AccountId == AccountId && other.Slot == Slot;

    /// <summary>The number of ticks that the client had when it connected.</summary>
    public int TicksOnArrival;

    /// <summary>The signature of these ticks.</summary>
    public required byte[] Signature;

    /// <summary>The match's history on an earlier server, as far as the client has sent it.</summary>
    public MemoryStream ReceivedHistory = new();

    /// <summary>Whether this server has asked the client for the history.</summary>
    public bool IsHistoryRequested;

    /// <summary>Whether the client has sent the last part of it.</summary>
    public bool HasSentHistory;

    /// <summary>The choices and raises to check against the account.</summary>
    public List<(INetworkMessage Message, int Tick)> PendingMessages = [];

    /// <summary>Whether earlier choices or raises are being checked.</summary>
    public bool IsBeingChecked;

    /// <summary>The number of ticks that the client has.</summary>
    public int ConfirmedTicks;

    /// <summary>The number of ticks that the client will have once the reliable packets arrive.</summary>
    public int PromisedTicks;
}

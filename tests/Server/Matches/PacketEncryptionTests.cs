/*
 * Sends match traffic through a proxy that records it, and checks that names and inputs can't be
 * found in the recording and that extra packets beside the player's own change nothing.
 * Victim.Enter signs in an account and rewrites its ticket, so that the link connects through the
 * proxy. Victim.Play then runs the link step by step until a condition holds, and collects the
 * inputs that come back, which the tests compare with pressedInput. The test of PacketCipher needs
 * no server and passes packets directly between two ciphers with one key.
 */
using System.Collections.Concurrent;
using System.Net;
using System.Net.Sockets;
using LiteNetLib;
using LiteNetLib.Utils;
using Velmora.Client.Tests.Core;
using Velmora.Engine;
using Velmora.Sim;
using Velmora.Tools;

namespace Velmora.Server.Tests.Matches;

/// <summary>
/// An attacker in the player's network sees all packets of a match, and sends packets with the player's address.
/// </summary>
public sealed class PacketEncryptionTests
{
    /// <summary>
    /// The sixteen bytes all differ, so an encrypted packet practically can't contain them by
    /// chance. The forged input has another value, so a single accepted forgery would show up in
    /// Inputs.
    /// </summary>
    static readonly UInt128 pressedInput = new(0x1122334455667788, 0x99AABBCCDDEEFF00), forgedInput = 7;

    /// <summary>A player who keeps the same buttons pressed.</summary>
    sealed class Victim : IDisposable
    {
        // How many ticks ahead inputs are sent, so that the test may hang for half a second.
        const int TicksAhead = 30;

        readonly TickInput receivedTick = new();
        /// <summary>
        /// The next tick that has no input yet. It is kept between calls of Play, so no tick gets
        /// two inputs.
        /// </summary>
        int tick;

        /// <summary>The player's network, and all packets that have passed it.</summary>
        public MatchProxy Network { get; } = new();
        public ConcurrentQueue<byte[]> Packets { get; } = new();

        public NetworkLink Link { get; private set; } = null!;

        /// <summary>The inputs that the match has received from the player.</summary>
        public HashSet<UInt128> Inputs { get; } = [];

        public static async Task<Victim> Enter(TestServer server)
        {
            var victim = new Victim();
            // The recording must begin before the link connects, so that a replay includes the
            // packets of the connection.
            victim.Network.PacketReceived += victim.Packets.Enqueue;
            var account = new Connection(server.Address)
            {
                Clock = FairClock.Read, RequestTimeout = Wait.Timeout,
                Interceptor = async (envelope, send) =>
                {
                    var response = await send();
                    // Replacing the ticket in this response makes the link connect to the proxy,
                    // while requests still go to the server directly.
                    return envelope.Name == nameof(EnterMatch) ? victim.Network.Redirect(response) : response;
                }
            };
            await account.SignIn(DeviceKey.Create(), isNew: true);
            var seat = (await TestMatchRoom.Create([account], MatchModeType.AIMatching))[0];
            victim.Link = await NetworkLink.Enter(account, seat, new MatchRules());
            return victim;
        }

        public Task Play(Func<bool> condition) => Wait.Until(() =>
        {
            Link.Update(.004);
            while (Link.Receive(receivedTick))
                if (receivedTick.Slots[0].Flags == 0) Inputs.Add(receivedTick.Slots[0].Input);
            // When NextTick rises from 100 to 102, only the ticks 130 and 131 are sent. After a
            // long pause the loop starts at NextTick, because earlier ticks have already passed.
            for (tick = Math.Max(tick, Link.NextTick); tick < Link.NextTick + TicksAhead; tick++)
                Link.SendInput(0, tick, pressedInput);
            Link.Flush();
            return condition();
        });

        public void Dispose()
        {
            Link.Dispose();
            Network.Dispose();
        }
    }

    [Fact]
    public Task Sniffers_see_neither_names_nor_inputs_of_a_match() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        using var victim = await Victim.Enter(server);
        // An input that has come back has passed the network, and so have the names in the first
        // tick. Otherwise the check below could succeed for lack of traffic.
        await victim.Play(() => victim.Inputs.Contains(pressedInput));
        // The first tick contains the players.
        byte[] names = victim.Link.Log.Between(0, 1)[..32].ToArray();
        byte[] input = BitConverter.GetBytes(pressedInput);
        Assert.DoesNotContain(victim.Packets,
            packet => packet.AsSpan().IndexOf(names) >= 0 || packet.AsSpan().IndexOf(input) >= 0);
    }));

    /// <summary>
    /// Operating systems respond from the first address of a network card, whichever address the client has used.
    /// </summary>
    [Fact]
    public Task Client_accepts_responses_from_another_address_of_the_server() => Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        var account = new Connection(server.Address)
        {
            Interceptor = async (envelope, send) =>
            {
                var response = await send();
                if (envelope.Name != nameof(EnterMatch)) return response;
                // This is also an address of the local machine, but the server's responses come
                // from another one.
                var ticket = CloudJson.Read<MatchTicket>(response.Result) with { Host = "127.0.0.2" };
                return response with { Result = CloudJson.Write(ticket) };
            }
        };
        await account.SignIn(DeviceKey.Create(), isNew: true);
        var seat = (await TestMatchRoom.Create([account], MatchModeType.AIMatching))[0];
        using var link = await NetworkLink.Enter(account, seat, new MatchRules());
        await Wait.Until(() =>
        {
            link.Update(.004);
            link.Flush();
            return link.Log.Count > 0;
        });
    }));

    [Theory, InlineData("disconnect"), InlineData("input"), InlineData("replay"), InlineData("connection")]
    public Task Packets_with_a_forged_address_change_nothing_in_a_match(string attack) =>
        Task.Run(() => MainLoop.Run(async () =>
    {
        await using var server = await TestServer.Start();
        using var victim = await Victim.Enter(server);
        await victim.Play(() => victim.Link.Log.Count > 120 && victim.Inputs.Contains(pressedInput));
        MatchTicket? ticket = null;
        int tickCount = 0;
        // This is a copy, so the replay repeats a fixed list without the packets that are recorded
        // during it.
        var recordedPackets = victim.Packets.ToArray();
        int nextIndex = 0;
        victim.Inputs.Clear();
        byte[] connection = attack == "connection" ? await RequestConnection(server) : [];
        await victim.Play(() =>
        {
            byte[] packet = attack switch
            {
                "disconnect" => [15, 1],                        // the network library's response to strangers
                "input" => ForgeInputs(victim.Link.NextTick),
                "connection" => connection,                     // with a valid pass of the attacker
                _ => recordedPackets[nextIndex++ % recordedPackets.Length]
            };
            victim.Network.SendToRelay(packet);
            // The oldest replayed inputs are 120 ticks late. The player's own inputs are a little late on a busy
            // machine.
            Assert.InRange(victim.Link.Margin, -100, 60);
            // The player doesn't have to connect again for three seconds, unless a busy machine hangs.
            if (ticket != victim.Link.Ticket) (ticket, tickCount) = (victim.Link.Ticket, victim.Link.Log.Count);
            // If the ticket changes at 400 ticks, the match must get beyond 580 with the new one.
            // Packets that kept breaking the connection would move this limit again and again,
            // until the wait fails.
            return victim.Link.Log.Count > tickCount + 180;
        });
        Assert.Equal([pressedInput], victim.Inputs);
    }));

    static byte[] ForgeInputs(int firstTick)
    {
        // Ten entries of 4 bytes for the tick and 16 for the input follow a header of 6 bytes, so
        // the packet has 206 bytes. They begin at the next tick, so they aren't refused merely for
        // being late.
        var inputs = Enumerable.Range(firstTick, 10).SelectMany(static tick =>
            BitConverter.GetBytes(tick).Concat(BitConverter.GetBytes(forgedInput)));
        return [0, (byte)ToRelay.Inputs, 0, 0, 0, 0, .. inputs];
    }

    [Fact]
    public void Packets_of_any_length_arrive_unless_they_were_changed_or_repeated()
    {
        var random = new Random(1);
        byte[] key = new byte[PacketCipher.KeyBytes];
        byte[] pass = new byte[20];
        random.NextBytes(key);
        var client = new PacketCipher(key, isRelay: false);
        var relay = new PacketCipher(key, isRelay: true);
        for (int textBytes = 1; textBytes < 500; textBytes++)
        {
            byte[] text = new byte[textBytes];
            random.NextBytes(text);
            byte[] packet = [.. text];
            int length = textBytes;
            // Packets with an odd length of text carry a pass of 20 bytes, the others none.
            int passBytes = textBytes % 2 * pass.Length;
            client.Encrypt(ref packet, 0, ref length, pass.AsSpan(0, passBytes));
            Assert.Equal(textBytes + passBytes + PacketCipher.ExtraBytes, length);
            // One to four bytes could appear in the packet by chance, so zeros make the searched
            // text long enough.
            Assert.Equal(-1, packet.AsSpan(0, length).IndexOf(text.Length > 4 ? text : [.. text, .. new byte[8]]));

            byte[] changedPacket = [.. packet];
            // Next excludes its limit, so the changed byte is one of the first textBytes bytes.
            changedPacket[random.Next(length - PacketCipher.ExtraBytes - passBytes)] ^= 128;
            Assert.False(relay.TryDecrypt(changedPacket, ref length, passBytes));
            Assert.False(client.TryDecrypt([.. packet], ref length, passBytes));        // sent back to its sender
            // TryDecrypt works in place and shortens the length, so the repetition needs copies
            // from before the first success.
            byte[] repeatedPacket = [.. packet];
            int repeatedLength = length;
            Assert.True(relay.TryDecrypt(packet, ref length, passBytes));
            Assert.Equal(text, packet[..length]);
            Assert.False(relay.TryDecrypt(repeatedPacket, ref repeatedLength, passBytes));
        }
    }

    /// <summary>Returns the packet with which another player connects to a match.</summary>
    static async Task<byte[]> RequestConnection(TestServer server)
    {
        var (attacker, _) = await server.Enter();
        var seat = (await TestMatchRoom.Create([attacker], MatchModeType.AIMatching))[0];
        var ticket = await attacker.Request(seat);
        // Port 0 lets the system choose a free port. The listener takes the place of the relay and
        // must be open before Connect, so that it gets the first packet, already encrypted with
        // the ticket.
        using var listener = new UdpClient(new IPEndPoint(IPAddress.Loopback, 0));
        int port = ((IPEndPoint)listener.Client.LocalEndPoint!).Port;
        var net = new LiteNetManager(new EventBasedLiteNetListener(), new PacketEncryption(ticket));
        net.Start();
        net.Connect("127.0.0.1", port, NetDataWriter.FromBytes(new byte[RelayPackets.HelloBytes], copy: false));
        var packet = await listener.ReceiveAsync();
        net.Stop();
        return packet.Buffer;
    }
}

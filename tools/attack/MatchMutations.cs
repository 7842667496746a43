using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Tools;

/// <summary>
/// Creates messages of every kind that clients send to a match, with a few bytes changed. Most of
/// them are still well-formed, and reach the rules of the match.
/// </summary>
static class MatchMutations
{
    const int MaxInputs = 20, InputBytes = 20, Edits = 4;

    static readonly ToRelay[] kinds = Enum.GetValues<ToRelay>();
    static readonly MatchRules rules = new();

    public static byte[] CreateMessage(Random random)
    {
        var kind = kinds[random.Next(kinds.Length)];
        int command = random.Next(rules.Commands.Count);
        byte[] message = kind switch
        {
            ToRelay.Inputs => new byte[5 + random.Next(MaxInputs) * InputBytes],
            ToRelay.Command =>
                [(byte)kind, (byte)command, .. new byte[4], .. BitStream.Write(rules.Commands[command]())],
            ToRelay.Record => [(byte)kind, 0, .. new byte[4], .. BitStream.Write(CreateChoice(random))],
            _ => [(byte)kind, .. new byte[1 + random.Next(500)]]
        };
        for (int i = random.Next(Edits); i > 0; i--) message[random.Next(1, message.Length)] = (byte)random.Next(256);
        return random.Next(50) == 0 ? message[..random.Next(message.Length)] : message;
    }

    static PlayerChoice CreateChoice(Random random) =>
        new() { HeroIndex = random.Next(20), IsConfirmStartGame = true, Lock = random.Next(2) == 0 };
}

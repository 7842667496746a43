/*
 * Plays matches in which six slots send random input bits, player records and commands, in four
 * modes with four seeds each. The test passes if no error is logged and the matches still get far
 * enough to be played. CreateMessage fills the fields of a message by reflection and takes the
 * values from CreateValue, which mostly draws from short lists of awkward cases. The generators
 * are seeded, so a failure can be repeated.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Match;

/// <summary>
/// Nothing checks what clients send, so the rules have to cope with anything. Otherwise one player could end the match
/// for all.
/// </summary>
public class InvalidInputTests
{
    const int Players = 6;

    static readonly Content content = GameContent.Content;
    /// <summary>
    /// Small numbers often pass as slots, teams or indexes and so get past the first checks. The
    /// extremes make sums and negations overflow.
    /// </summary>
    static readonly int[] numbers = [0, 1, -1, 2, 3, 5, 7, 99, 1301, -100, 500, int.MinValue, int.MaxValue];
    /// <summary>
    /// A cat takes two UTF-16 units or four UTF-8 bytes, so 17 of them make 34 units or 68 bytes. A
    /// cut after 31 of either would split a character.
    /// </summary>
    static readonly string?[] texts =
        [null, "", "a", new('x', 200), string.Concat(Enumerable.Repeat("🐈", 17)), "\0\n"];
    /// <summary>
    /// Commands are drawn from this list alone, so a new type of command isn't tested until it is
    /// added here.
    /// </summary>
    static readonly Type[] commands =
    [
        typeof(InputMessageCommand), typeof(NoviceGuidanceCommand), typeof(PracticeSettingCommand),
        typeof(RaiseCommand), typeof(SettingsCommand), typeof(OptionSkillCommand), typeof(ShopCommand),
        typeof(PinnedMessage), typeof(StartImmediately), typeof(SurrenderCommand)
    ];

    [Theory]
    [InlineData(MatchModeType.Matching)]
    [InlineData(MatchModeType.CreateRoom)]
    [InlineData(MatchModeType.Practice)]
    [InlineData(MatchModeType.LadderMatching)]
    public void Match_rules_survive_random_input_records_and_commands(MatchModeType mode)
    {
        // The counter is shared by the whole process and may not be 0 here, so the test compares
        // it with its value at the start.
        int errors = Log.ErrorCount, playedTicks = 0;
        for (int seed = 1; seed <= 4; seed++)
        {
            var random = new Random(seed);
            var config = content.NewConfig();
            config.MatchModeType = mode;
            config.PlayersCount = Players;
            // Seed 1 plays without bots filling the seats, the other seeds with them.
            config.IsFillAi = seed != 1;
            (config.LobbyTime, config.ConfirmTime) = (5, 3);
            using var frame = new MatchSetup(new MatchRules(), content.Assets, config, Players, seed).FirstFrame();
            var input = new TickInput();
            for (int tick = 1; tick <= 7000; tick++)
            {
                input.Clear();
                for (int slot = 0; slot < Players; slot++)
                {
                    ref var entry = ref input.Slots[slot];
                    entry.Input = new((ulong)random.NextInt64(), (ulong)random.NextInt64());
                    // Valid records in the first tick let the match get under way, which random
                    // ones might never do. Later records are random and come about once in 200
                    // ticks per slot with seed 1, and once in 800 with seed 4.
                    if (tick == 1) entry.Record = new RuntimePlayer
                    {
                        TeamID = slot % 2, HeroIndex = slot, IsConfirmStartGame = true
                    };
                    else if (random.Next(seed * 200) == 0) entry.Record = CreateMessage(random, typeof(RuntimePlayer));
                    // With six slots and 7000 ticks, this makes about 2100 commands per match.
                    if (random.Next(20) == 0)
                        entry.Command = CreateMessage(random, commands[random.Next(commands.Length)]);
                }
                frame.Step(input, verified: true);
                if (frame.Global.Status == GamePlayStatus.Game) playedTicks++;
            }
        }
        Assert.Equal(errors, Log.ErrorCount);
        // The ticks of all four seeds are added up. Without this check, matches that never leave
        // the lobby would pass, and the rules of play would remain untested.
        Assert.True(playedTicks > 500, $"only {playedTicks} ticks of play");
    }

    static INetworkMessage CreateMessage(Random random, Type type)
    {
        var message = (INetworkMessage)Activator.CreateInstance(type)!;
        // Reflection finds the public fields, so a new field is covered without a change here.
        // About a third of the fields keep their default value, which mixes plausible and absurd
        // values in one message.
        foreach (var field in type.GetFields())
            if (random.Next(3) > 0) field.SetValue(message, CreateValue(random, field.FieldType));
        return message;
    }

    static object? CreateValue(Random random, Type type)
    {
        int number = numbers[random.Next(numbers.Length)];
        if (type == typeof(bool)) return random.Next(2) == 0;
        if (type == typeof(int)) return number;
        if (type == typeof(string)) return texts[random.Next(texts.Length)];
        // The array is null in one of four cases. Otherwise it has 0 to 11 entries, so it can be
        // empty, too.
        if (type == typeof(int[])) return random.Next(4) == 0 ? null : random.GetItems(numbers, random.Next(12));
        if (type == typeof(Fp)) return random.Next(2) == 0 ? (Fp)number
            : Fp.FromRaw(random.NextInt64(long.MinValue, long.MaxValue));
        if (type == typeof(FpVec2)) return new FpVec2((Fp)CreateValue(random, typeof(Fp))!, number);
        // ToObject doesn't check whether the enum defines the number, so values such as 99 get
        // through.
        if (type.IsEnum) return Enum.ToObject(type, number);
        // Any other type is taken for an asset reference that is built from a long. The id is
        // random, belongs to a soldier or belongs to a hero. A field of a new kind needs its own
        // branch above.
        long[] assets = [random.NextInt64(), AssetId.Of("map/soldier"),
            content.Heroes[random.Next(content.Heroes.Length)].Prototype.Id];
        return Activator.CreateInstance(type, assets[random.Next(assets.Length)]);
    }
}

/*
 * Pins the bytes that clients exchange, and checks that settings, player records and ticks survive
 * the way there and back. Directions, commands and pins are compared with literal codes, so a
 * change of format fails here even if writing and reading still agree. The last test puts a broken
 * record into a tick and reads the tick back through TickLog.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Schema;

/// <summary>Encoding of the data that clients send each other.</summary>
public class WireTests
{
    /// <summary>
    /// Code 0 is no direction. The others count steps of 2 degrees counterclockwise from up,
    /// starting at 1: left is 90 degrees, so 1 + 45 = 46, and right is 270, so 1 + 135 = 136.
    /// </summary>
    [Theory]
    [InlineData(0, 0, 0)]
    [InlineData(0, 1, 1)]
    [InlineData(-1, 0, 46)]
    [InlineData(0, -1, 91)]
    [InlineData(1, 0, 136)]
    public void Direction_is_encoded_in_one_byte(int x, int y, int code)
    {
        Assert.Equal(code, Input.ConvertDirectionSet(new(x, y)));
        // The length of the vector doesn't matter.
        Assert.Equal(code, Input.ConvertDirectionSet(new(Fp.FromRaw(x), Fp.FromRaw(y))));
        var decodedDirection = Input.ConvertDirectionGet((byte)code);
        Assert.InRange(FpVec2.Distance(new(x, y), decodedDirection).ToDouble(), 0, 0.006);
    }

    [Fact]
    public void Commands_are_encoded_in_few_bits()
    {
        Assert.Empty(BitStream.Write(new StartImmediately()));
        // The 3 starts at bit 2, which gives 12, and BackToCity adds 1, making 0b1101.
        Assert.Equal([0b1101, 0, 0, 0, 0],
            BitStream.Write(new OptionSkillCommand { BackToCity = true, LevelUpSkillId = 3 }));
        byte[] pin = BitStream.Write(new PinnedMessage { Position = new((Fp)3.5, -2), Type = PinedMessageType.Defend });
        // Coordinates take eight bytes each, lowest first, with 16 fractional bits: 3.5 is
        // 0x38000, and -2 is 0xFE0000 with ones above it. The type follows in one byte.
        Assert.Equal([0, 0x80, 3, 0, 0, 0, 0, 0, 0, 0, 0xFE, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1], pin);
    }

    [Fact]
    public void Match_settings_and_player_records_are_decoded_as_they_were_encoded()
    {
        var config = new RuntimeConfig
        {
            Seed = -5, Map = new(long.MinValue), SimulationConfig = 2, LobbyTime = 30,
            BotPrototypes = [new(7), default], BotName = ["喵", null, ""],
            Playground = true, TeamSize = 3, Lvlup = new(8), Recall = new(9), IsSpawnMinion = false,
            ShopInfo = new(10), MatchModeType = MatchModeType.LadderMatching, MatchLevel = 2,
            GameNetMode = GameNetMode.Local, IsFillAi = true, ConfirmTime = 31, PlayersCount = 6,
            AiPlayerCount = 5, IsClone = true, TotalField = 12, LanguagesCode = "zh-CN",
        };
        Assert.Equivalent(config, RuntimeConfig.FromByteArray(config.ToByteArray()), strict: true);

        var decodedPlayer = RuntimePlayer.FromByteArray(new RuntimePlayer { UserId = "" }.ToByteArray());
        // Null and the empty string must stay distinct, while an unset UnLockHero arrives as an
        // empty array.
        Assert.Equal((-1, null, ""), (decodedPlayer.HeroIndex, decodedPlayer.Nickname, decodedPlayer.UserId));
        Assert.Empty(decodedPlayer.UnLockHero!);
    }

    [Fact]
    public void Damaged_record_is_skipped_and_the_rest_of_the_tick_is_read()
    {
        var tick = new TickInput();
        tick.Slots[1].Record = new StartImmediately();      // far too short for a player record
        tick.Slots[2].Command = new ShopCommand { CommodityIndex = 1101 };
        var log = new TickLog(new MatchRules());
        log.Add(tick);
        // Reading overwrites the same tick, so the null below shows that the bad record was
        // cleared. The returned length means that the whole entry was consumed.
        Assert.Equal(log[0].Length, log.Read(log[0], tick));
        Assert.Null(tick.Slots[1].Record);
        Assert.Equal(1101, Assert.IsType<ShopCommand>(tick.Slots[2].Command).CommodityIndex);
    }
}

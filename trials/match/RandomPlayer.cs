using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>A simulated player that controls a hero over a relay.</summary>
interface IPlayer
{
    /// <summary>The data about the player that was last sent to the relay, such as name, team and hero.</summary>
    RuntimePlayer Record { get; }

    /// <summary>Returns the input for the next tick: movement and pressed buttons.</summary>
    UInt128 NextInput();

    /// <summary>Returns a command to send, such as a purchase; null for none.</summary>
    INetworkMessage? NextCommand();

    /// <summary>Returns changed data about the player to send; null if nothing has changed.</summary>
    RuntimePlayer? NextRecord(Frame frame);
}

/// <summary>A player with random input: movement, skills, purchases, pins, and changes of the hero.</summary>
sealed class RandomPlayer(int seed, RuntimePlayer record) : IPlayer
{
    readonly Random random = new(seed);
    Input heldInput;
    int ticksUntilNewInput;

    public RuntimePlayer Record { get; private set; } = record;

    public UInt128 NextInput()
    {
        bool needsNewInput = ticksUntilNewInput <= 0;
        ticksUntilNewInput--;
        if (needsNewInput)
        {
            ticksUntilNewInput = random.Next(5, 60);
            heldInput = new()
            {
                Direction = (byte)random.Next(0, 181), AbilityDirection = (byte)random.Next(0, 181),
                AbilityDistance = random.Next(0, 8), curPressedSkillId = (byte)random.Next(0, 5),
                IsAttackMinion = (byte)random.Next(0, 2), LockHeroId = (byte)random.Next(0, 4),
            };
        }
        var input = heldInput;
        if (ticksUntilNewInput == 0)
        {
            input.skillId = (byte)random.Next(0, 5);
            input.curPressedSkillId = 0;
        }
        return Unsafe.BitCast<Input, UInt128>(input);
    }

    /// <summary>Returns a random command now and then; null in most ticks.</summary>
    public INetworkMessage? NextCommand() => random.Next(240) switch
    {
        0 => new ShopCommand
        {
            PurchaseEquipment = true, EquipmentIndex = -1,
            CommodityIndex = 1000 * random.Next(1, 5) + 100 * random.Next(1, 4) + random.Next(1, 9)
        },
        1 => new ShopCommand { SellEquipment = true, CommodityIndex = -1, EquipmentIndex = random.Next(0, 6) },
        2 or 3 => new OptionSkillCommand { LevelUpSkillId = random.Next(1, 4) },
        4 => new OptionSkillCommand { BackToCity = true },
        5 => new OptionSkillCommand { Recovery = true },
        6 => new PinnedMessage
        {
            Position = new(random.Next(-70, 48), random.Next(-2, 12)), Type = (PinedMessageType)random.Next(0, 2)
        },
        7 => new SettingsCommand { AutoAttackMode = random.Next(0, 4), AttackLockFixed = random.Next(0, 3) },
        8 => new InputMessageCommand
        {
            IsEnabled = true, Type = InputMessageType.Message,
            Content = "a text that is longer than the frame can hold 🐈🐈🐈"
        },
        _ => null,
    };

    /// <summary>
    /// During hero selection, returns a random choice of a hero now and then. Otherwise returns null.
    /// </summary>
    public RuntimePlayer? NextRecord(Frame frame)
    {
        if (frame.Global.Status is not (GamePlayStatus.Lobby or GamePlayStatus.ConfirmStartGame)) return null;
        if (random.Next(90) != 0) return null;
        int hero = random.Next(-1, frame.Config.BotName.Length);
        Record = Record with
        {
            HeroIndex = hero, Lock = hero >= 0 && random.Next(3) == 0,
            HeroName = hero < 0 ? null : frame.Config.BotName[hero],
            HeroPrototype = hero < 0 ? default : frame.Config.BotPrototypes[hero],
        };
        return Record;
    }

    /// <summary>Returns random input, for predicted ticks that are rolled back.</summary>
    public static SlotTick CreateInput(Random random, int slot, RuntimePlayer record)
    {
        var player = new RandomPlayer(random.Next(), record);
        var tick = new SlotTick { Input = player.NextInput(), Command = player.NextCommand() };
        if (random.Next(20) == 0) tick.Flags = SlotTick.NotPresent;
        if (random.Next(20) != 0) return tick;
        tick.Record = record with
        {
            TeamID = slot % 2, HeroIndex = random.Next(-1, 16), Lock = random.Next(2) == 0, IsConfirmStartGame = true
        };
        return tick;
    }
}

/*
 * Chooses random input for one seat of a match, tick by tick. Play keeps a mood for a while, turns
 * it into a walking direction, and compares the hero's visible state with that of the previous
 * call; a difference makes skills and commands far more likely. The results go into the caller's
 * SlotTick, where a command or a record is only written now and then, so the caller must clear
 * both beforehand. Adding or reordering draws from the Random changes what a seed produces.
 */
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// A random player who provokes bugs: they look for enemies, and mostly press buttons when something has just begun or
/// ended.
/// </summary>
sealed unsafe class ProvokingPlayer(Random random, int slot, RuntimePlayer record)
{
    /// <summary>
    /// What the player does: attack the nearest enemy hero, attack minions, go home, walk in a random direction, stand
    /// still, or walk to the enemies' fountain.
    /// </summary>
    enum Mood { Hunt, Farm, Flee, Stray, Stand, Storm }

    /// <summary>
    /// Remembers which switches are on, so that a command that flips one repeats the current values
    /// of the other two.
    /// </summary>
    readonly PracticeSettingCommand practiceSettings = new();
    Mood mood;
    byte strayDirection;
    int moodEndTick;
    (PlayerState, bool, int, int) lastState;

    public RuntimePlayer Record { get; private set; } = record;

    /// <summary>The player's record in the first tick, before the client has sent its own.</summary>
    public RuntimePlayer InitialRecord { get; } = record with
    {
        HeroIndex = -1, HeroName = null, HeroPrototype = default, Lock = false, IsConfirmStartGame = false
    };

    public void Play(Frame frame, ref SlotTick tick)
    {
        var hero = HeroMovementSystem.GetHeroEntity(frame, slot);
        // Without a hero nothing is drawn or written, so the slot keeps the input it already had.
        if (hero.IsNone) return;
        if (frame.Tick >= moodEndTick)
        {
            mood = (Mood)random.Next(6);
            moodEndTick = frame.Tick + random.Next(20, 240);
            // A mood lasts 20 to 239 ticks, and one in 20 gets another 20 seconds on top.
            if (random.Next(20) == 0) moodEndTick += 20 * MatchPlan.TickRate;
            strayDirection = (byte)random.Next(1, 181);
        }
        var state = GetVisibleState(frame, hero);
        bool hasChanged = state != lastState;
        lastState = state;
        var input = new Input { Direction = GetDirection(frame, hero) };
        // The chance is one in 2 after a change, otherwise one in 20. The input is built anew each
        // tick, so a press lasts one tick unless it is drawn again.
        if (random.Next(hasChanged ? 2 : 20) == 0) PressSkill(frame, hero, ref input);
        // Copies the finished struct, so changes to input after this line would be lost. BitCast
        // throws if Input doesn't have the 16 bytes of UInt128.
        tick.Input = Unsafe.BitCast<Input, UInt128>(input);
        if (random.Next(hasChanged ? 6 : 90) == 0) tick.Command = CreateCommand(frame, hero);
        if (!frame.Config.Playground || random.Next(1500) != 0) return;
        Record = WithHero(Record, frame.Config, random.Next(frame.Config.BotPrototypes.Length));
        tick.Record = Record;
    }

    /// <summary>
    /// Returns the visible state of the hero. Input right after a change is the most likely to reveal bugs.
    /// </summary>
    static (PlayerState, bool, int, int) GetVisibleState(Frame frame, EntityRef hero)
    {
        ref var unit = ref frame.Get<CharacterData>(hero);
        int busyAbilities = 0, readyAbilities = 0;
        foreach (ref var ability in frame.Open(frame.Get<Abilities>(hero).Abilitys))
        {
            // Each ability type has its own bit: a locked ability whose type has the value 2 adds
            // 1 << 2 = 4.
            if (ability.IsLocked) busyAbilities |= 1 << (int)ability.Type;
            if (ability.TimeControl.Enabled && !ability.Type.IsAttack) readyAbilities |= 1 << (int)ability.Type;
        }
        return (unit.PlayerState, unit.IsDead, busyAbilities, readyAbilities);
    }

    /// <summary>Returns the direction in which the player's mood leads the hero; 0 to stand still.</summary>
    byte GetDirection(Frame frame, EntityRef hero)
    {
        var place = frame.Get<Transform2D>(hero).Position;
        // A hunter without a living enemy hero falls through to the second arm and goes to the
        // farm centre. Stand has no arm of its own and ends in the default, 0.
        return mood switch
        {
            Mood.Hunt when FindNearestEnemy(frame, hero) is { IsNone: false } opponent =>
                Toward(frame.Get<Transform2D>(opponent).Position),
            Mood.Hunt or Mood.Farm => Toward(AIUtils.GetFarmCenter(frame, hero)),
            Mood.Flee => Toward(AIUtils.SpawnPoint(frame, hero)),
            Mood.Storm => Toward(frame.LanePaths.GetHeroSpawnPoint(1 - frame.Get<CharacterData>(hero).TeamID, 0)),
            Mood.Stray => strayDirection,
            _ => 0,
        };

        // Gives 0 within one unit of the goal, so a hero that has arrived stands still.
        byte Toward(FpVec2 goal) => FpVec2.Distance(place, goal) < 1 ? (byte)0
            : Input.ConvertDirectionSet(AIUtils.GetDirectionTo(frame, hero, goal));
    }

    /// <summary>Returns the nearest enemy hero.</summary>
    static EntityRef FindNearestEnemy(Frame frame, EntityRef hero)
    {
        var nearestEnemy = EntityRef.None;
        var minDistance = Fp.Max;
        var place = frame.Get<Transform2D>(hero).Position;
        foreach (var other in frame.With<PlayerData, CharacterData, Transform2D>())
        {
            ref var unit = ref frame.Get<CharacterData>(other);
            var distance = FpVec2.Distance(place, frame.Get<Transform2D>(other).Position);
            // This skips the hero itself too, as it is on its own team. At equal distances the
            // first one found stays. If nobody qualifies, the result is None, which callers must
            // check.
            if (unit.IsDead || unit.TeamID == frame.Get<CharacterData>(hero).TeamID || distance >= minDistance)
                continue;
            nearestEnemy = other;
            minDistance = distance;
        }
        return nearestEnemy;
    }

    void PressSkill(Frame frame, EntityRef hero, ref Input input)
    {
        input.skillId = (byte)random.Next(1, 5);
        // Each case has a chance of one in 3. Without an enemy the second falls through to the
        // last, so two in 3 presses then aim 1 to 9 units in a random direction.
        var aim = random.Next(3) switch
        {
            0 => FpVec2.Zero,   // automatic aim
            1 when FindNearestEnemy(frame, hero) is { IsNone: false } opponent =>
                frame.Get<Transform2D>(opponent).Position - frame.Get<Transform2D>(hero).Position,
            _ => Input.ConvertDirectionGet((byte)random.Next(1, 181)) * random.Next(1, 10),
        };
        (input.AbilityDirection, input.AbilityDistance) = (Input.ConvertDirectionSet(aim), aim.Length);
        if (random.Next(4) == 0) input.LockHeroId = (byte)random.Next(0, Frame.MaxPlayers + 1);
    }

    /// <summary>Returns a random command, or null.</summary>
    INetworkMessage? CreateCommand(Frame frame, EntityRef hero)
    {
        if (frame.Config.Mode.Seats == 1 && random.Next(4) == 0) return ChangePracticeSettings();
        if (CreateVote(frame, hero) is { } vote) return vote;
        if (frame.Get<CharacterData>(hero).HasSkillPoint && random.Next(2) == 0)
            return new OptionSkillCommand { LevelUpSkillId = random.Next(1, 4) };
        // Case 9 draws again in each guard: 1/6 send a message, 5/6 * 1/3 = 5/18 set a pin, and
        // the remaining 5/9 give null.
        return random.Next(10) switch
        {
            0 or 1 or 2 => new OptionSkillCommand { Recovery = true },
            3 => new OptionSkillCommand { BackToCity = true },
            4 or 5 or 6 => new ShopCommand
            {
                PurchaseEquipment = true, CommodityIndex = PickEquipment(frame), EquipmentIndex = -1
            },
            7 => new ShopCommand
            {
                SellEquipment = true, CommodityIndex = -1, EquipmentIndex = random.Next(Inventory.MAX_ITEMS)
            },
            8 => new SettingsCommand { AutoAttackMode = random.Next(3), AttackLockFixed = random.Next(3) },
            9 when random.Next(6) == 0 =>
                new InputMessageCommand { IsEnabled = true, Type = (InputMessageType)random.Next(3) },
            9 when random.Next(3) == 0 => new PinnedMessage
            {
                Position = new(random.Next(-74, 53), random.Next(-2, 13)), Type = (PinedMessageType)random.Next(2)
            },
            _ => null,
        };
    }

    /// <summary>Rarely starts a surrender vote, and answers a running one.</summary>
    SurrenderCommand? CreateVote(Frame frame, EntityRef hero)
    {
        int team = frame.Get<CharacterData>(hero).TeamID;
        int seat = (int)frame.Get<PlayerData>(hero).Index;
        ref var vote = ref frame.Global.Vote(team);
        if (!vote.IsSurrender) return random.Next(300) == 0 ? new() { IsSurrender = true } : null;
        // The seat is tested first because it indexes Results. A seat with a result above 0 has
        // already answered; the others answer in one of 3 calls, so the answers are spread over
        // time.
        if (seat > 2 || vote.Results[seat] > 0 || random.Next(3) > 0) return null;
        bool agrees = random.Next(2) == 0;
        return new() { IsAgree = agrees, IsRefuse = !agrees };
    }

    int PickEquipment(Frame frame)
    {
        var shopInfos = frame.Assets.Find(frame.Config.ShopInfo)!.ShopInfos;
        // Returns the Index stored in the asset, not the position in the shop's list.
        return frame.Assets.Find(shopInfos[random.Next(shopInfos.Count)])!.Index;
    }

    /// <summary>Returns a change of the practice settings. Clients always send all of them.</summary>
    PracticeSettingCommand ChangePracticeSettings()
    {
        // Buttons 0 to 2 flip a remembered switch. The others are single actions that aren't
        // remembered: 3 resets the level, 4 and 5 raise it, 6 and 7 add coins.
        int button = random.Next(8);
        if (button == 0) practiceSettings.IsInvincible ^= true;
        else if (button == 1) practiceSettings.IsCooling ^= true;
        else if (button == 2) practiceSettings.IsAiDisable ^= true;
        return new()
        {
            IsInvincible = practiceSettings.IsInvincible, IsCooling = practiceSettings.IsCooling,
            IsAiDisable = practiceSettings.IsAiDisable,
            IsResetLevel = button == 3, IsLevelUp = button is 4 or 5, IsAddCoins = button > 5,
        };
    }

    /// <summary>
    /// Returns a copy and leaves the given record alone. The index must be valid in both BotName
    /// and BotPrototypes.
    /// </summary>
    public static RuntimePlayer WithHero(RuntimePlayer player, RuntimeConfig config, int hero) => player with
    {
        HeroIndex = hero, HeroName = config.BotName[hero], HeroPrototype = config.BotPrototypes[hero], Lock = true
    };
}

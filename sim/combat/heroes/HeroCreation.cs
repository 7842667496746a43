using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Creates the heroes of players and bots when the match starts, and replaces them in practice mode.</summary>
public static unsafe class HeroCreation
{
    /// <param name="index">seat in the team, from 0</param>
    public static void CreateHero(Frame frame, AssetRefEntityPrototype prototype, int slot, int teamID, bool ai,
        int index, in QString64 nickname, in QString64 userId)
    {
        var entity = frame.Create(prototype);
        if (entity.IsNone) return;
        ref var player = ref frame.Get<PlayerData>(entity);
        player.Player = PlayerRef.Of(slot);
        player.AITakeover = ai;
        player.Index = index;
        player.Nickname = nickname;
        player.UserId = userId;

        ref var unit = ref frame.Get<CharacterData>(entity);
        unit.TeamID = teamID;
        unit.Level = 0;
        unit.XP = 0;
        unit.LevelXP = unit.GetLevelXP(1);
        unit.Init(frame, slot);
        unit.SpawnHero(frame, entity);
        BotBrain.Init(frame, entity);

        frame.Events.PlayerActive(player.Player, entity, teamID);
        frame.Global.ActivePlayerCount++;
    }

    /// <summary>Creates the heroes of all players and bots.</summary>
    internal static void CreateHeroes(Frame frame)
    {
        int leftCount = 0, rightCount = 0, usedSlots = 0;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } record) continue;
            CreateHero(frame, slot, record, record.TeamID == 0 ? leftCount : rightCount);
            usedSlots |= 1 << slot;
            if (record.TeamID == 0) leftCount++;
            else if (record.TeamID == 1) rightCount++;
        }
        CreateBots(frame, frame.Global.Bots(0), leftCount, ref usedSlots);
        CreateBots(frame, frame.Global.Bots(1), rightCount, ref usedSlots);
    }

    /// <summary>Fills up a team with bots. Each bot takes the lowest free slot.</summary>
    static void CreateBots(Frame frame, ListOf<RuntimePlayerData> bots, int index, ref int usedSlots)
    {
        foreach (ref var bot in frame.Open(bots))
        {
            if (index >= frame.Config.TeamSize) return;
            int slot = System.Numerics.BitOperations.TrailingZeroCount(~usedSlots);
            if (slot >= frame.PlayerCount)
            {
                Log.Error("No free player slot for a bot; the bot's team starts incomplete");
                return;
            }
            usedSlots |= 1 << slot;
            CreateHero(frame, bot.HeroPrototype, slot, bot.TeamID, true, index, bot.Nickname, bot.UserId);
            index++;
        }
    }

    static void CreateHero(Frame frame, int slot, RuntimePlayer record, int index) =>
        CreateHero(frame, ChoosePrototype(frame, record), slot, record.TeamID, false, index,
            QString64.Truncate(record.Nickname), QString64.Truncate(record.UserId));

    /// <summary>
    /// Returns the prototype of the player's hero. If the client has sent an invalid one, returns the hero with the
    /// player's hero index or, if that is invalid, too, the first hero.
    /// </summary>
    static AssetRefEntityPrototype ChoosePrototype(Frame frame, RuntimePlayer record)
    {
        var heroes = frame.Config.BotPrototypes;
        if (IsHero(frame.Assets, record.HeroPrototype)) return record.HeroPrototype;
        return heroes[(uint)record.HeroIndex < heroes.Length ? record.HeroIndex : 0];
    }

    /// <summary>
    /// Whether a prototype is a hero. The settings needn't list the prototype, because each skin has a separate
    /// prototype.
    /// </summary>
    internal static bool IsHero(Assets assets, AssetRefEntityPrototype prototype) =>
        assets.Find(prototype) is { } hero && hero.Find<PlayerData>() != null && hero.Find<CharacterData>() != null;

    /// <summary>
    /// Handles a changed player record: replaces the hero in practice mode, and rejects the change in other matches.
    /// </summary>
    internal static void HandleRecordChange(Frame frame, int slot)
    {
        if (frame.Global.Status != GamePlayStatus.Game || frame.GetPlayerData(slot) is not { } record) return;
        if (frame.Config.Playground) ReplaceHero(frame, slot, record);
        else frame.SetRecord(slot, frame.GetPreviousRecord(slot));        // hero selection is over
    }

    static void ReplaceHero(Frame frame, int slot, RuntimePlayer record)
    {
        var oldHero = HeroMovementSystem.GetHeroEntity(frame, slot);
        var player = frame.Get<PlayerData>(oldHero);
        var oldUnit = frame.Get<CharacterData>(oldHero);
        var autoAttackMode = frame.Get<Abilities>(oldHero).AutoAttackMode;
        var isLockFixed = frame.Get<Abilities>(oldHero).IsAttackLockFixed;
        RemoveHero(frame, oldHero);
        CreateHero(frame, slot, record, (int)player.Index);

        var hero = HeroMovementSystem.GetHeroEntity(frame, slot);
        frame.Get<PlayerData>(hero).IsAiDisable = player.IsAiDisable;
        ref var newUnit = ref frame.Get<CharacterData>(hero);
        newUnit.IsInvincible = oldUnit.IsInvincible;
        newUnit.InvincibleTime = oldUnit.InvincibleTime;
        newUnit.IsCooling = oldUnit.IsCooling;
        ref var abilities = ref frame.Get<Abilities>(hero);
        abilities.AutoAttackMode = autoAttackMode;
        abilities.IsAttackLockFixed = isLockFixed;
    }

    /// <summary>Removes a hero with its skill objects, and the marks that it has left on other units.</summary>
    static void RemoveHero(Frame frame, EntityRef hero)
    {
        foreach (var entity in frame.With<ItemData>())
        {
            ref var item = ref frame.Get<ItemData>(entity);
            if (item.Owner == hero) item.Destroy(frame, entity);
        }
        foreach (var entity in frame.With<CharacterData>())
        {
            var marks = frame.Open(frame.Get<CharacterData>(entity).MarkInfos);
            for (int i = marks.Count - 1; i >= 0; i--)
                if (marks[i].Owner == hero) marks.RemoveAt(i);
        }
        frame.Destroy(hero);
    }
}

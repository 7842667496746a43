using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Accessors that this game adds to the engine's frame.</summary>
public static class FrameExtensions
{
    extension(Frame frame)
    {
        /// <summary>State of the match that doesn't belong to an entity.</summary>
        public ref Globals Global => ref frame.Globals<Globals>();

        public RuntimeConfig Config => (RuntimeConfig)frame.Settings;
        public LanePaths LanePaths => (LanePaths)frame.Map.UserAsset!;
        public Signals Signals => new(frame);
        public Events Events => new(frame);

        /// <summary>Lists for temporary use. Clear a list before you use it.</summary>
        public MatchScratch Scratch => (MatchScratch)frame.TemporaryLists!;

        /// <summary>Returns a player's latest record, or null.</summary>
        public RuntimePlayer? GetPlayerData(int slot) => (RuntimePlayer?)frame.GetRecord(slot);

        public void SetPlayerData(int slot, RuntimePlayer player) => frame.SetRecord(slot, player);

        public ref Input GetPlayerInput(int player)
        {
            if ((uint)player >= Frame.MaxPlayers) throw new ArgumentOutOfRangeException(nameof(player));
            return ref frame.Globals<Globals>().input[player];
        }

        public void SetPlayerInput(int player, in Input input) => frame.GetPlayerInput(player) = input;
    }
}

/// <summary>Temporary memory for searches. It is never part of the match state.</summary>
public sealed class MatchScratch
{
    // This is enough for the largest fight, so no list has to grow during a tick.
    const int MaxEntries = 256;

    /// <summary>Units found by the last search. HeroRefs: only the heroes.</summary>
    public readonly List<EntityRef> EntityRefs = new(MaxEntries), HeroRefs = new(MaxEntries);

    /// <summary>
    /// Units found by the last search within attack range. Some searches add the units beyond it at the end.
    /// AttackRangeHeroes: only the heroes.
    /// </summary>
    public readonly List<EntityRef> AttackRangeRefs = new(MaxEntries), AttackRangeHeroes = new(MaxEntries);

    /// <summary>Units found by the last search beyond attack range. OutAttackRangeHeroes: only the heroes.</summary>
    public readonly List<EntityRef> OutAttackRangeRefs = new(MaxEntries), OutAttackRangeHeroes = new(MaxEntries);

    /// <summary>
    /// Equipment skills of a hero. Slot: equipment slot. Place: position among the skills of this piece of equipment.
    /// </summary>
    public readonly List<(EquipSkill Skill, int Slot, int Place)> EquipSkills = new(MaxEntries);

    /// <summary>Positions of the bot names that are in use, in their list.</summary>
    public readonly List<int> UsedNames = new(MaxEntries);

    /// <summary>The shop of the match; null until it is first needed.</summary>
    public ShopInfo? Shop;
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What this game adds to a frame.</summary>
public static class FrameParts
{
    extension(Frame frame)
    {
        /// <summary>The match's record beside its entities.</summary>
        public ref Globals Global => ref frame.Globals<Globals>();

        public RuntimeConfig Config => (RuntimeConfig)frame.Settings;
        public LanePaths LanePaths => (LanePaths)frame.Map.UserAsset!;
        public Signals Signals => new(frame);
        public Events Events => new(frame);

        /// <summary>Lists to work with; empty what you use first.</summary>
        public MatchScratch Scratch => (MatchScratch)frame.Working!;

        /// <summary>A player's newest record.</summary>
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

/// <summary>Working memory of searches: never part of the state.</summary>
public sealed class MatchScratch
{
    // Room for the fullest fight, so that no tick has to make more.
    const int Most = 256;

    public readonly List<EntityRef> EntityRefs = new(Most), HeroRefs = new(Most);
    public readonly List<EntityRef> AttackRangeRefs = new(Most), AttackRangeHeroes = new(Most);
    public readonly List<EntityRef> OutAttackRangeRefs = new(Most), OutAttackRangeHeroes = new(Most);
    public readonly List<(EquipSkill Skill, int Slot, int Place)> EquipSkills = new(Most);
    public readonly List<int> UsedNames = new(Most);

    /// <summary>The match's shop, once it has been looked up.</summary>
    public ShopInfo? Shop;
}

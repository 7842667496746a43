using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// All components of a unit, looked up at once. Pointers are null for missing components, and valid only until the
/// frame changes.
/// </summary>
public unsafe struct CharacterProxy
{
    public EntityRef Entity;
    public ProxyType Type;
    public CharacterData* CharacterData;
    public PlayerData* PlayerData;
    public MinionAI* MinionAI;
    public Abilities* Abilities;
    public Transform2D* Transform;
    public KCC* KCC;
    public NavMeshPathfinder* Agent;
    public Inventory* Inventory;
    public Score* Score;

    /// <summary>The player's record; null for units other than heroes.</summary>
    public RuntimePlayer? RuntimePlayer;

    /// <summary>
    /// Looks up the components of a unit, and derives its <see cref="ProxyType"/> from them. Combat rules use
    /// <see cref="UnitType"/> instead.
    /// </summary>
    public static CharacterProxy Resolve(Frame frame, EntityRef entity)
    {
        var proxy = new CharacterProxy
        {
            Entity = entity,
            Type = ProxyType.Tower,
            CharacterData = frame.Find<CharacterData>(entity),
            PlayerData = frame.Find<PlayerData>(entity),
            Abilities = frame.Find<Abilities>(entity),
            Transform = frame.Find<Transform2D>(entity),
            KCC = frame.Find<KCC>(entity),
            Agent = frame.Find<NavMeshPathfinder>(entity),
            Inventory = frame.Find<Inventory>(entity),
            Score = frame.Find<Score>(entity),
        };
        if (proxy.CharacterData != null && proxy.CharacterData->TeamID == -1) proxy.Type = ProxyType.NPC;
        // The garden's palaces attack, so they count as towers.
        if (proxy.Abilities == null) proxy.Type = ProxyType.Base;
        if (proxy.PlayerData != null)
        {
            proxy.Type = ProxyType.Hero;
            int slot = proxy.PlayerData->Player.Slot;
            if (slot >= 0) proxy.RuntimePlayer = frame.GetPlayerData(slot);
            return proxy;
        }
        proxy.MinionAI = frame.Find<MinionAI>(entity);
        if (proxy.MinionAI != null) proxy.Type = ProxyType.Minion;
        return proxy;
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero with everything that controlling him takes, at hand for one tick.</summary>
readonly unsafe ref partial struct Hero(Frame frame, EntityRef entity)
{
    public readonly EntityRef Entity = entity;
    public readonly ref PlayerData Player = ref frame.Get<PlayerData>(entity);
    public readonly ref CharacterData Unit = ref frame.Get<CharacterData>(entity);
    public readonly ref Abilities Abilities = ref frame.Get<Abilities>(entity);

    public int Slot => Player.Player.Slot;

    /// <summary>What his player asks for in this tick.</summary>
    public ref Input Input => ref frame.GetPlayerInput(Slot);
}

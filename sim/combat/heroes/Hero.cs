using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero with the components needed to control it. Valid for one tick.</summary>
readonly unsafe ref partial struct Hero(Frame frame, EntityRef entity)
{
    public readonly EntityRef Entity = entity;
    public readonly ref PlayerData Player = ref frame.Get<PlayerData>(entity);
    public readonly ref CharacterData Unit = ref frame.Get<CharacterData>(entity);
    public readonly ref Abilities Abilities = ref frame.Get<Abilities>(entity);

    public int Slot => Player.Player.Slot;

    /// <summary>The player's input in this tick.</summary>
    public ref Input Input => ref frame.GetPlayerInput(Slot);
}

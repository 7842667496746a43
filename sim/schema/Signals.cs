using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Raised when a unit damages or heals another one, or itself.</summary>
public interface ISignalOnAttack { void OnAttack(Frame frame, EntityRef origin, EntityRef target); }

/// <summary>Raised at the start of play to create the heroes of players and bots.</summary>
public interface ISignalCreateBots { void CreateBots(Frame frame); }

/// <summary>Raised when a player or a building under attack sets a pin on the map.</summary>
public interface ISignalOnPinnedMessage
{
    void OnPinnedMessage(Frame frame, PinedMessageType type, FpVec2 position, int teamID);
}

/// <summary>Raised when a team has won.</summary>
public interface ISignalGameEnded { void GameEnded(Frame frame, int victoriousTeam); }

/// <summary>
/// Raised when a team has destroyed the last enemy tower. The team's minions are then replaced by super minions.
/// </summary>
public interface ISignalUnleashSuperMinions { void UnleashSuperMinions(Frame frame, int teamID); }

/// <summary>Raised when a bot buys or sells equipment.</summary>
public interface ISignalShopCommand
{
    void ShopCommand(Frame frame, PlayerRef player, bool purchaseEquipment, bool sellEquipment, int commodityIndex,
        int equipmentIndex);
}

/// <summary>Raised when a bot recalls, uses the recovery ability or learns a skill.</summary>
public interface ISignalOptionSkillCommand
{
    void OptionSkillCommand(Frame frame, PlayerRef player, bool backToCity, bool recovery, Fp levelUpSkillId);
}

/// <summary>
/// The entry point for raising signals. Each method immediately calls all enabled systems that handle the signal, in
/// their order.
/// </summary>
public readonly struct Signals(Frame frame)
{
    public void OnAttack(EntityRef origin, EntityRef target)
    {
        foreach (var system in frame.Receivers<ISignalOnAttack>()) system.OnAttack(frame, origin, target);
    }

    public void CreateBots()
    {
        foreach (var system in frame.Receivers<ISignalCreateBots>()) system.CreateBots(frame);
    }

    public void OnPinnedMessage(PinedMessageType type, FpVec2 position, int teamID)
    {
        foreach (var system in frame.Receivers<ISignalOnPinnedMessage>())
            system.OnPinnedMessage(frame, type, position, teamID);
    }

    public void GameEnded(int victoriousTeam)
    {
        foreach (var system in frame.Receivers<ISignalGameEnded>()) system.GameEnded(frame, victoriousTeam);
    }

    public void UnleashSuperMinions(int teamID)
    {
        foreach (var system in frame.Receivers<ISignalUnleashSuperMinions>()) system.UnleashSuperMinions(frame, teamID);
    }

    public void ShopCommand(PlayerRef player, bool purchaseEquipment, bool sellEquipment, int commodityIndex,
        int equipmentIndex)
    {
        foreach (var system in frame.Receivers<ISignalShopCommand>())
            system.ShopCommand(frame, player, purchaseEquipment, sellEquipment, commodityIndex, equipmentIndex);
    }

    public void OptionSkillCommand(PlayerRef player, bool backToCity, bool recovery, Fp levelUpSkillId)
    {
        foreach (var system in frame.Receivers<ISignalOptionSkillCommand>())
            system.OptionSkillCommand(frame, player, backToCity, recovery, levelUpSkillId);
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

public interface ISignalOnAttack { void OnAttack(Frame frame, EntityRef origin, EntityRef target); }

public interface ISignalCreateBots { void CreateBots(Frame frame); }

public interface ISignalOnPinnedMessage { void OnPinnedMessage(Frame frame, PinedMessageType type, FpVec2 position,
    int teamID); }

public interface ISignalGameEnded { void GameEnded(Frame frame, int victoriousTeam); }

public interface ISignalUnleashSuperMinions { void UnleashSuperMinions(Frame frame, int teamID); }

public interface ISignalShopCommand
{
    void ShopCommand(Frame frame, PlayerRef player, bool purchaseEquipment, bool sellEquipment, int commodityIndex,
        int equipmentIndex);
}

public interface ISignalOptionSkillCommand
{
    void OptionSkillCommand(Frame frame, PlayerRef player, bool backToCity, bool recovery, Fp levelUpSkillId);
}

/// <summary>Calls all enabled systems that handle a signal, at once and in their order.</summary>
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

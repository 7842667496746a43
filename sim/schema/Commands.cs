using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A quick message, signal or emoticon for the team or everybody.</summary>
public sealed class InputMessageCommand : IWire
{
    public bool IsEnabled;
    public InputMessageType Type;
    public InputMessageTeamType TeamType;
    public int Index;
    public string? Content;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref IsEnabled);
        stream.SerializeEnum(ref Type);
        stream.SerializeEnum(ref TeamType);
        stream.Serialize(ref Index);
        stream.Serialize(ref Content);
    }
}

/// <summary>The tutorial's player skips the rest.</summary>
public sealed class NoviceGuidanceCommand : IWire
{
    public void Serialize(BitStream stream) { }
}

public sealed class PracticeSettingCommand : IWire
{
    public bool IsInvincible;
    public bool IsLevelUp;
    public bool IsResetLevel;
    public bool IsCooling;
    public bool IsAddCoins;
    public bool IsAiDisable;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref IsInvincible);
        stream.Serialize(ref IsLevelUp);
        stream.Serialize(ref IsResetLevel);
        stream.Serialize(ref IsCooling);
        stream.Serialize(ref IsAddCoins);
        stream.Serialize(ref IsAiDisable);
    }
}

/// <summary>A player's stake in a ladder match, after the raise.</summary>
public sealed class RaiseCommand : IWire
{
    public Fp RaiseCount;

    public void Serialize(BitStream stream) => stream.Serialize(ref RaiseCount);
}

/// <summary>How the hero attacks by itself; 0 leaves a setting as it is.</summary>
public sealed class SettingsCommand : IWire
{
    public int AutoAttackMode;
    public int AttackLockFixed;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref AutoAttackMode);
        stream.Serialize(ref AttackLockFixed);
    }
}

/// <summary>Recall, recovery, and learning a skill.</summary>
public sealed class OptionSkillCommand : IWire
{
    public bool BackToCity;
    public bool Recovery;
    public int LevelUpSkillId;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref BackToCity);
        stream.Serialize(ref Recovery);
        stream.Serialize(ref LevelUpSkillId);
    }
}

public sealed class ShopCommand : IWire
{
    public bool PurchaseEquipment;
    public bool SellEquipment;
    public int CommodityIndex;
    public int EquipmentIndex;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref PurchaseEquipment);
        stream.Serialize(ref SellEquipment);
        stream.Serialize(ref CommodityIndex);
        stream.Serialize(ref EquipmentIndex);
    }
}

/// <summary>A pin on the map.</summary>
public sealed class PinnedMessage : IWire
{
    public FpVec2 Position;
    public PinedMessageType Type;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref Position);
        byte type = (byte)Type;
        stream.Serialize(ref type);
        Type = (PinedMessageType)type;
    }
}

/// <summary>A client believes that all have chosen. The match sees that by itself, so this changes nothing.</summary>
public sealed class StartImmediately : IWire
{
    public void Serialize(BitStream stream) { }
}

public sealed class SurrenderCommand : IWire
{
    public bool IsSurrender;
    public bool IsAgree;
    public bool IsRefuse;

    public void Serialize(BitStream stream)
    {
        stream.Serialize(ref IsSurrender);
        stream.Serialize(ref IsAgree);
        stream.Serialize(ref IsRefuse);
    }
}

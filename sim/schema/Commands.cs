using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A quick message, signal or emoticon for the team or everybody.</summary>
[Wire]
public sealed partial class InputMessageCommand
{
    public bool IsEnabled;
    public InputMessageType Type;
    public InputMessageTeamType TeamType;
    public int Index;
    public string? Content;
}

/// <summary>The tutorial's player skips the rest.</summary>
[Wire]
public sealed partial class NoviceGuidanceCommand;

[Wire]
public sealed partial class PracticeSettingCommand
{
    public bool IsInvincible;
    public bool IsLevelUp;
    public bool IsResetLevel;
    public bool IsCooling;
    public bool IsAddCoins;
    public bool IsAiDisable;
}

/// <summary>A player's stake in a ladder match, after the raise.</summary>
[Wire]
public sealed partial class RaiseCommand
{
    public Fp RaiseCount;
}

/// <summary>How the hero attacks by itself; 0 leaves a setting as it is.</summary>
[Wire]
public sealed partial class SettingsCommand
{
    public int AutoAttackMode;
    public int AttackLockFixed;
}

/// <summary>Recall, recovery, and learning a skill.</summary>
[Wire]
public sealed partial class OptionSkillCommand
{
    public bool BackToCity;
    public bool Recovery;
    public int LevelUpSkillId;
}

[Wire]
public sealed partial class ShopCommand
{
    public bool PurchaseEquipment;
    public bool SellEquipment;
    public int CommodityIndex;
    public int EquipmentIndex;
}

/// <summary>A pin on the map.</summary>
[Wire]
public sealed partial class PinnedMessage
{
    public FpVec2 Position;
    [Byte] public PinedMessageType Type;
}

/// <summary>That all have chosen. The match sees it by itself, so no client says this any more, and it changes nothing.</summary>
[Wire]
public sealed partial class StartImmediately;

[Wire]
public sealed partial class SurrenderCommand
{
    public bool IsSurrender;
    public bool IsAgree;
    public bool IsRefuse;
}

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

/// <summary>Skips the rest of the tutorial.</summary>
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

/// <summary>Raises a player's stake in a ladder match to a new total.</summary>
[Wire]
public sealed partial class RaiseCommand
{
    public Fp RaiseCount;
}

/// <summary>Settings for automatic attacks. 0 keeps the current setting.</summary>
[Wire]
public sealed partial class SettingsCommand
{
    public int AutoAttackMode;
    public int AttackLockFixed;
}

/// <summary>Starts a recall or the recovery ability, or learns a skill.</summary>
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

/// <summary>
/// Unused: clients don't send this command, and it has no effect. The match itself detects that all players have
/// chosen.
/// </summary>
[Wire]
public sealed partial class StartImmediately;

[Wire]
public sealed partial class SurrenderCommand
{
    public bool IsSurrender;
    public bool IsAgree;
    public bool IsRefuse;
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A quick message, signal or emoticon for the team or everybody.</summary>
[Wire]
public sealed partial class InputMessageCommand
{
    /// <summary>False: the command is ignored.</summary>
    public bool IsEnabled;
    public InputMessageType Type;
    public InputMessageTeamType TeamType;
    /// <summary>Number of the quick message or emoticon.</summary>
    public int Index;
    /// <summary>The text, for free text.</summary>
    public string? Content;
}

/// <summary>Skips the rest of the tutorial.</summary>
[Wire]
public sealed partial class NoviceGuidanceCommand;

/// <summary>Changes the settings of practice mode, or helps the player's hero once.</summary>
[Wire]
public sealed partial class PracticeSettingCommand
{
    public bool IsInvincible;
    /// <summary>Whether to raise the hero's level.</summary>
    public bool IsLevelUp;
    /// <summary>Whether to reset the hero to the first level.</summary>
    public bool IsResetLevel;
    /// <summary>Whether skills have no cooldown.</summary>
    public bool IsCooling;
    /// <summary>Whether to give the hero gold.</summary>
    public bool IsAddCoins;
    /// <summary>Whether the bots do nothing.</summary>
    public bool IsAiDisable;
}

/// <summary>Raises a player's stake in a ladder match.</summary>
[Wire]
public sealed partial class RaiseCommand
{
    /// <summary>New total number of tickets by which the player has raised the stake.</summary>
    public Fp RaiseCount;
}

/// <summary>Changes how the player's hero chooses its targets. 0 keeps the current setting.</summary>
[Wire]
public sealed partial class SettingsCommand
{
    /// <summary>The targets that attacks prefer, as an <see cref="AutoAttackPriority"/>.</summary>
    public int AutoAttackMode;
    /// <summary>1: shots keep the target that the player has chosen. Any other value: they don't.</summary>
    public int AttackLockFixed;
}

/// <summary>Starts a recall or the recovery ability, or learns a skill.</summary>
[Wire]
public sealed partial class OptionSkillCommand
{
    /// <summary>Whether to start a recall.</summary>
    public bool BackToCity;
    /// <summary>Whether to use the recovery ability.</summary>
    public bool Recovery;
    /// <summary>Number of the skill to learn or improve, from 1. 0: none.</summary>
    public int LevelUpSkillId;
}

/// <summary>Buys or sells equipment.</summary>
[Wire]
public sealed partial class ShopCommand
{
    public bool PurchaseEquipment;
    public bool SellEquipment;
    /// <summary>Number of the equipment to buy.</summary>
    public int CommodityIndex;
    /// <summary>Slot of the equipment to sell, from 0.</summary>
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

/// <summary>Starts a vote on a surrender, or votes.</summary>
[Wire]
public sealed partial class SurrenderCommand
{
    /// <summary>Whether to start a vote.</summary>
    public bool IsSurrender;
    public bool IsAgree;
    /// <summary>Whether to vote against a surrender. Before the match: whether to decline the match.</summary>
    public bool IsRefuse;
}

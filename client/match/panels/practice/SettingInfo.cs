namespace Velmora.Client.Match;

/// <summary>The settings of a practice match. Each match begins with the defaults.</summary>
public sealed class SettingInfo
{
    public bool isShowHud = true, isShowHealth = true, isShowSkillIndicator = true, isShowController = true,
        isShowPlayer = true, isShowMinion = true;
    public bool isInvincible;                               // whether the hero takes no damage
    public bool isCooling;                                  // whether skills have no cooldown
    public bool isAiDisable;                                // whether bots stand still
    public bool isScreenView;                               // whether a spectator can look around by dragging the map
}

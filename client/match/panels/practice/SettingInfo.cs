namespace Velmora.Client.Match;

/// <summary>The settings of a practice match. Each match begins with the defaults.</summary>
public sealed class SettingInfo
{
    public bool isShowHud = true, isShowHealth = true, isShowSkillIndicator = true, isShowController = true,
        isShowPlayer = true, isShowMinion = true;
    public bool isInvincible, isCooling, isAiDisable, isScreenView;
}

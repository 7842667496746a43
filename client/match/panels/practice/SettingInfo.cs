namespace Velmora.Client.Match;

/// <summary>What is switched on in a practice match; it begins anew with each.</summary>
public sealed class SettingInfo
{
    public bool isShowHud = true, isShowHealth = true, isShowSkillIndicator = true, isShowController = true, isShowPlayer = true, isShowMinion = true;
    public bool isInvincible, isCooling, isAiDisable, isScreenView;
}

namespace Velmora.Client;

/// <summary>
/// Asks players to accept the privacy policy, if the law requires it. Each device asks only once, before the first
/// sign-in.
/// </summary>
sealed class Consent(Node popUpPrivacy, Action onAgreed) : Component
{
    const string AgreedKey = "last-agreedPrivatePolicy";

    public bool IsNeeded =>
        Cloud.Edition is { UsePlatformSdk: true, IsRegionCN: true, IsTestUser: false }
        && App.Preferences.GetInt(AgreedKey) != 1;

    protected override void OnCreate()
    {
        popUpPrivacy.Find<Widget>("PrivacyConfirm").Clicked += PrivacyConfirm;
        popUpPrivacy.Find<Widget>("PrivacyCancel").Clicked += PrivacyCancel;
        var policyLink = popUpPrivacy.Find<Widget>("privateContent");
        policyLink.Visible = Cloud.Edition.PrivacyPage.Length > 0;
        policyLink.Clicked += () => App.OpenWebPage(Cloud.Edition.PrivacyPage);
    }

    public void Show() => popUpPrivacy.Visible = true;

    /// <summary>Saves that the player has accepted the policy, and continues the start.</summary>
    void PrivacyConfirm()
    {
        App.Preferences.SetInt(AgreedKey, 1);
        popUpPrivacy.Visible = false;
        onAgreed();
    }

    /// <summary>Warns the player that the game closes if they don't accept the policy.</summary>
    void PrivacyCancel()
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        PopUpUI.GetOrCreate(Scene).ShowPopUp("提示", "不同意此协议，我们将无法为您提供服务，并立刻退出游戏。", "我再想想", "不同意", null, App.Close);
    }
}

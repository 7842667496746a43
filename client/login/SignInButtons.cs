using Velmora.Client.Lobby;

namespace Velmora.Client;

/// <summary>The ways to sign in that this edition has: with the account of this device, or with one of a platform.</summary>
sealed class SignInButtons(Node row, Action onSignedIn) : Component
{
    const float Step = 240;

    static readonly (string Button, string Platform)[] providers =
        [("qqLogin", "qq"), ("wxLogin", "weixin"), ("googleLogin", "google"), ("facebookLogin", "facebook"), ("appleLogin", "apple"), ("veskLogin", "vesk"), ("talventLogin", "talvent")];

    static SignIn Device => LoginManager.Instance!.Device;

    protected override void OnCreate()
    {
        row.Find<Widget>("tapLogin").OnTap(() => Enter(() => Device.OfThisDevice(Cloud.Edition.IsTestUser, isOwn: true)));
        foreach (var (button, platform) in providers) row.Find<Widget>(button).Clicked += () => AskName(platform);
        HideAllLoginButton();
    }

    public void HideAllLoginButton() => row.Visible = false;

    public void ShowLoginButton()
    {
        row.Visible = true;
        row.Find("tapLogin").Visible = Has(Cloud.Edition, "tapLogin");
        foreach (var (button, _) in providers) row.Find(button).Visible = Cloud.Edition.HasStandIns && Has(Cloud.Edition, button);
        var shown = row.Kids.Where(static button => button.Visible).ToArray();
        for (int i = 0; i < shown.Length; i++) shown[i].At.X = Step * (i - (shown.Length - 1) / 2f);
    }

    static bool Has(Edition edition, string button) => button switch
    {
        "tapLogin" => edition.Channel == "tap",
        "qqLogin" or "wxLogin" => edition is { Channel: "tap", IsRegionCN: true },
        "googleLogin" or "facebookLogin" or "appleLogin" => edition is { Channel: "tap" or "google" or "kestrane", IsRegionCN: false },
        "veskLogin" => edition.Channel == "vesk",
        _ => edition.Channel == "oru",
    };

    /// <summary>Platforms aren't there when things are tried out: a name is all that their stand-in wants to know.</summary>
    void AskName(string platform)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        NewNameView.Of(Scene).Ask(platform, "", async typed =>
        {
            if (NickName.VerifyName(typed) is not { Length: > 0 } name) return false;
            await Enter(() => Device.With(platform, new() { ["name"] = name }));
            return true;
        });
    }

    /// <summary>What fails is written down, and the buttons stay.</summary>
    async Task Enter(Func<Task> signIn)
    {
        try { await signIn(); }
        catch (CloudException refusal)
        {
            Simulation.Log.Error($"Login Error:{refusal.Code} message:{refusal.Message}");
            if (!IsDestroyed) PopUpUI.Of(Scene).ShowPopUp("提示", "连接超时，请重新加载", "确定", "");
            return;
        }
        Simulation.Log.Message($"登录成功:{UserManager.Instance.UserName} {UserManager.Instance.ObjectId}");
        if (!IsDestroyed) onSignedIn();
    }
}

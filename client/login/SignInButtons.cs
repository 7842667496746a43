namespace Velmora.Client;

/// <summary>
/// The buttons to sign in with the account of this device, of a social network or of a publisher. The edition decides
/// which buttons are visible.
/// </summary>
sealed class SignInButtons(Node row) : Component
{
    /// <summary>Distance between two buttons.</summary>
    const float ButtonSpacing = 240;

    static readonly (string Button, string Platform)[] providers =
        [("qqLogin", "qq"), ("wxLogin", "weixin"), ("googleLogin", "google"), ("facebookLogin", "facebook"),
            ("appleLogin", "apple"), ("veskLogin", "vesk"), ("talventLogin", "talvent")];

    static LoginManager Login => LoginManager.Instance!;

    protected override void OnCreate()
    {
        row.Find<Widget>("tapLogin").OnTapAsync(() => TrySignIn(OnLoginClicked));
        foreach (var (button, platform) in providers)
            row.Find<Widget>(button).Clicked += () => OnProviderClicked(platform);
        row.Visible = false;
    }

    public bool IsShown
    {
        get => row.Visible;
        set
        {
            if (value == row.Visible) return;
            row.Visible = value;
            if (value) ShowLoginButton();
        }
    }

    /// <summary>Shows the buttons that are available, in a centred row.</summary>
    void ShowLoginButton()
    {
        row.Find("tapLogin").Visible = IsAvailable(Cloud.Edition, "tapLogin");
        foreach (var (button, platform) in providers)
        {
            bool isAvailable = IsPublisher(platform) && Publisher.Bridge != null || Providers.Of(platform) != null;
            row.Find(button).Visible = isAvailable && IsAvailable(Cloud.Edition, button);
        }
        var visibleButtons = row.Children.Where(static button => button.Visible).ToArray();
        for (int i = 0; i < visibleButtons.Length; i++)
            visibleButtons[i].Position.X = ButtonSpacing * (i - (visibleButtons.Length - 1) / 2f);
    }

    static bool IsAvailable(Edition edition, string button) => button switch
    {
        "tapLogin" => edition.Channel == "tap",
        "qqLogin" or "wxLogin" => edition is { Channel: "tap", IsRegionCN: true },
        "googleLogin" or "facebookLogin" or "appleLogin" => edition is { Channel: "tap" or "google" or "kestrane",
            IsRegionCN: false },
        "veskLogin" => edition.Channel == "vesk",
        _ => edition.Channel == "oru",
    };

    /// <summary>Signs in with the account of this device.</summary>
    static async Task OnLoginClicked()
    {
        await Login.SignIn.SignInWithDeviceAccount(Cloud.Edition.IsTestUser, ignoresPlatforms: true);
        // The simulated store accepts any token when the client asks for the player's avatar.
        if (Cloud.Edition.HasStandIns) Login.SignIn.SaveStoreTokens("trial", "trial", UserManager.Instance.ObjectId);
        Login.OnSignedIn();
    }

    void OnProviderClicked(string platform)
    {
        if (IsPublisher(platform) && Publisher.Bridge != null) Publisher.Login();
        else Providers.Of(platform)!(Scene, account => TrySignIn(() => SignIn(account)));

        Task SignIn(ProviderAccount account) =>
            IsPublisher(platform) ? Publisher.SimulateSignIn(App, platform, account)
                : Login.ThirdPartyLogin(account.Id, account.Token, account.Name, account.AvatarUrl, platform);
    }

    static bool IsPublisher(string platform) => platform is "vesk" or "talvent";

    /// <summary>Signs in. If that fails, a dialog explains why, and the buttons stay visible.</summary>
    async Task TrySignIn(Func<Task> signIn)
    {
        try { await signIn(); }
        catch (CloudException exception)
        {
            Engine.Log.Error($"Login Error:{exception.Code} message:{exception.Message}");
            if (IsDestroyed) return;
            PopUpUI.GetOrCreate(Scene).ShowPopUp("提示", ErrorTexts.GetMessage(exception.Code), "确定", "");
        }
    }
}

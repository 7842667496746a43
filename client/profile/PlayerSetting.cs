using Velmora.Client.Rewards;

namespace Velmora.Client.Profile;

/// <summary>
/// The small menu next to an avatar. On the player's own profile, it offers everything that can be changed. On other
/// profiles, it only has a button that copies the name.
/// </summary>
sealed class PlayerSetting
{
    const float ClosedArrowAngle = -90, OpenArrowAngle = 90;

    /// <summary>Distance between two buttons.</summary>
    const float ButtonSpacing = 98;

    /// <summary>Height of the menu in addition to its buttons.</summary>
    const float Margin = 70;

    [Id] readonly Widget playerSetting = null!, arrow = null!, changeName = null!, giftCode = null!, syncAvatar = null!,
        logout = null!, copyName = null!, copyNameOther = null!;
    [Id] readonly Node settingContent = null!, settingContentOther = null!;

    readonly PlayerView page;
    readonly Action onChanged;

    /// <summary>Whether the profile belongs to the signed-in player.</summary>
    bool isOwner;

    /// <summary>Whether the menu is open.</summary>
    bool isShowSettingContent;
    string userName = "";

    static UserManager Player => UserManager.Instance;

    /// <param name="onChanged">called when the player has a new name or avatar</param>
    public PlayerSetting(PlayerView page, Action onChanged)
    {
        (this.page, this.onChanged) = (page, onChanged);
        IdAttribute.Bind(this, page.Widgets);
        playerSetting.Clicked += () => SetOpen(!isShowSettingContent);
        OnTap(copyName, OnCopyNameClick);
        OnTap(copyNameOther, OnCopyNameClick);
        OnTap(changeName, () => NickName.Open(page.Scene, () =>
        {
            userName = Player.UserName;
            onChanged();
        }));
        OnTap(giftCode, () => GiftPackageCodeView.GetOrCreate(page.Scene).OnChangeActive());
        OnTap(logout, () => PopUpUI.GetOrCreate(page.Scene)
            .ShowPopUp("退出登录", "确定退出当前账号吗", "确定", "取消",
                () => _ = PressHandler.Run(logout, () => LoginManager.Instance!.Logout(page.App))));
        OnTap(syncAvatar, () => _ = PressHandler.Run(syncAvatar, SyncTapUserAvatar));
    }

    void OnTap(Widget button, Action action) => button.Clicked += () =>
    {
        SetOpen(false);
        action();
    };

    public void Show(bool isOwner, string name)
    {
        this.isOwner = isOwner;
        userName = name;
        SetOpen(false);
    }

    void SetOpen(bool isOpen)
    {
        if (isOpen) Fit();
        isShowSettingContent = isOpen;
        (settingContent.Visible, settingContentOther.Visible) = (isOpen && isOwner, isOpen && !isOwner);
        arrow.Rotation = isOpen ? OpenArrowAngle : ClosedArrowAngle;
    }

    /// <summary>
    /// Adapts the height of the menu to its visible buttons. The button that loads the avatar from the store is only
    /// visible if the player has signed in with a store account.
    /// </summary>
    void Fit()
    {
        syncAvatar.Visible = Player.TapAuthAccessToken != "" && Player.TapAuthMacKey != "";
        logout.Visible = LoginManager.Instance != null;
        var visibleButtons = settingContent.Children.Where(static button => button.Visible).ToArray();
        float height = visibleButtons.Length * ButtonSpacing + Margin;
        settingContent.Position.Y += (height - settingContent.Size.Y) / 2;             // keeps the upper edge in place
        settingContent.Size.Y = height;
        for (int i = 0; i < visibleButtons.Length; i++)
            visibleButtons[i].Position.Y = (i - (visibleButtons.Length - 1) / 2f) * ButtonSpacing;
    }

    void OnCopyNameClick()
    {
        page.App.Keys.WriteClipboard(userName);
        ShowToast("复制成功");
    }

    /// <summary>Loads the player's current avatar from the store.</summary>
    async Task SyncTapUserAvatar()
    {
        if (await TapCloud.Instance.FindStoreAvatar() is not { Length: > 0 } avatar) return;
        if (avatar == Player.Avatar)
        {
            ShowToast("已是最新头像");
            return;
        }
        await Cloud.Connection.Request(new SetAvatar(avatar));
        Player.Avatar = avatar;
        await TapDataStorage.Instance.SaveAvatar();
        onChanged();
        ShowToast("同步头像成功");
    }

    void ShowToast(string text)
    {
        if (page.Scene.IsLoaded) MessagesUI.AddTo(page.Scene).AddMessage(text, "", MessageLevel.None);
    }
}

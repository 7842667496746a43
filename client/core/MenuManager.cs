using System.Globalization;

namespace Velmora.Client;

/// <summary>
/// The lobby's main object. It is there from the main menu on, also during matches, and absent in the login scene. Here is
/// what every scene may ask of it.
/// </summary>
public partial class MenuManager : Component
{
    const string Chinese = "zh-CN";

    static readonly Living<MenuManager> instance = new();
    public static MenuManager? Instance { get => instance.Value; private set => instance.Value = value; }

    public MessagesUI? MessagesUI { get; set; }
    public PopUpUI? popUp { get; set; }

    /// <summary>The labels of his balances, where there are any.</summary>
    public Widget? coinTxt { get; set; }
    public Widget? voucherTxt { get; set; }

    /// <summary>A screen shows friends: only then their list is read again.</summary>
    public bool needUpdateFriendList;

    /// <summary>The team room's panel.</summary>
    public Node? matchingRoomView { get; set; }

    protected override void OnCreate() => Instance = this;

    protected override void OnDestroy()
    {
        if (Instance == this) Close();
    }

    public void UpdateCoin(int coin)
    {
        if (coinTxt != null) coinTxt.Text = coin.ToString(CultureInfo.InvariantCulture);
    }

    public void UpdateVoucher()
    {
        if (voucherTxt != null) voucherTxt.Text = UserManager.Instance.Voucher.ToString(CultureInfo.InvariantCulture);
    }

    /// <summary>What is written in Chinese shows in the current language, if a service translates it; else it stays as it is.</summary>
    /// <returns>whether it has changed</returns>
    public static async Task<bool> TranslateText(Widget widget, string content)
    {
        string language = LocalizationUtil.Table?.Language ?? Chinese;
        if (await Translator.Translate(content, Chinese, language) is not { } translation || widget.IsDestroyed || widget.Text != content) return false;
        widget.Text = translation;
        return true;
    }

    /// <summary>A text in the current language. Works everywhere, with or without a lobby.</summary>
    public static string Localization(string term) => LocalizationUtil.Find(term, Key(term));

    internal static string Key(string term) => string.IsNullOrEmpty(term) ? ""
        : term.Contains('《') || term.Contains('》') || term.Contains('！') ? term.Replace('《', ' ').Replace('》', ' ').Replace("！", "")
        : term.Contains('+') || term.Contains('{') ? term
        : LocalizationUtil.Marks().Replace(term, " ");
}

using System.Globalization;

namespace Velmora.Client;

/// <summary>
/// The lobby's main object. It is created with the main menu and also exists during matches, but not in the login
/// scene. This part of the class contains the members that other scenes use.
/// </summary>
public partial class MenuManager : Component
{
    const string Chinese = "zh-CN";

    static readonly SingletonComponent<MenuManager> instance = new();
    public static MenuManager? Instance { get => instance.Value; private set => instance.Value = value; }

    public MessagesUI? MessagesUI { get; set; }

    /// <summary>The dialog that asks the player questions.</summary>
    public PopUpUI? popUp { get; set; }

    /// <summary>The label for the player's coins; null if the current screen has none.</summary>
    public Widget? coinTxt { get; set; }

    /// <summary>The label for the player's vouchers; null if the current screen has none.</summary>
    public Widget? voucherTxt { get; set; }

    /// <summary>Whether an open screen shows friends. The friend list is only updated while this is true.</summary>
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

    /// <summary>
    /// Translates a Chinese text into the current language if a translation service is available. Otherwise the text
    /// stays as it is.
    /// </summary>
    /// <returns>whether the widget's text has changed</returns>
    public static async Task<bool> TranslateText(Widget widget, string content)
    {
        string language = LocalizationUtil.Table?.Language ?? Chinese;
        string? translation = await Translator.Translate(content, Chinese, language);
        if (translation == null || widget.IsDestroyed || widget.Text != content) return false;
        widget.Text = translation;
        return true;
    }

    /// <summary>Returns a text in the current language. Works with or without a lobby.</summary>
    public static string Localization(string term) => LocalizationUtil.Find(term, GetLookupKey(term));

    /// <summary>
    /// Returns the key by which a text is looked up. The key usually contains no punctuation, so that a text finds its
    /// translation even if the punctuation differs. Texts with "+" or "{" stay as they are.
    /// </summary>
    internal static string GetLookupKey(string term)
    {
        if (string.IsNullOrEmpty(term)) return "";
        if (term.Contains('《') || term.Contains('》') || term.Contains('！'))
            return term.Replace('《', ' ').Replace('》', ' ').Replace("！", "");
        if (term.Contains('+') || term.Contains('{')) return term;
        return LocalizationUtil.PunctuationPattern().Replace(term, " ");
    }
}

namespace Velmora.Client.Core;

/// <summary>
/// Shows whether the player can afford a price. Buttons with a price stay enabled: if the player can't pay, a tap
/// explains what is missing, or opens the page that sells it.
/// </summary>
static class PriceTag
{
    const float UnaffordableAlpha = .4f;

    /// <summary>Styles a button that buys something.</summary>
    /// <param name="look">the look of the button if the price is affordable</param>
    public static void ApplyStyle(Widget button, string look, bool isPayable)
    {
        button.Scene!.App.Screens.ApplyLook(button, isPayable ? look : "btn_disabled");
        foreach (var child in button.Children)
            if (child is Widget { Text: not "" } price) price.Style = button.Style with { Size = price.Style.Size };
    }

    /// <summary>Styles a price on a card, including its children.</summary>
    public static void ApplyStyle(Node price, bool isPayable) => price.Alpha = isPayable ? 1 : UnaffordableAlpha;
}

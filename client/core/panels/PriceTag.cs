namespace Velmora.Client.Core;

/// <summary>A price that can't be paid looks like it. A tap still says what is missing, or sells it.</summary>
static class PriceTag
{
    const float Pale = .4f;

    /// <summary>A button that pays.</summary>
    /// <param name="look">when it can be paid</param>
    public static void Dress(Widget button, string look, bool isPayable)
    {
        button.Scene!.App.Screens.Dress(button, isPayable ? look : "btn_disabled");
        foreach (var kid in button.Kids)
            if (kid is Widget { Text: not "" } price) price.Style = button.Style with { Size = price.Style.Size };
    }

    /// <summary>A price on a card, with all that belongs to it.</summary>
    public static void Dress(Node price, bool isPayable) => price.Alpha = isPayable ? 1 : Pale;
}

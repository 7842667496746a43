/*
 * Fills the window with the texts and picture of an item's definition and opens it last, so that
 * the previous item's data isn't seen. The value comes from the caller, because the definition
 * holds only the range from minValue to maxValue.
 */
namespace Velmora.Client.PetHome;

/// <summary>Shows an item that a cat has found: its story, its value, and the range of possible values.</summary>
public sealed class CollectionPopUp()
    : Panel("", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Widget title = null!, rarityText = null!, colValueText = null!, colScopeText = null!,
        description = null!, colImage = null!;

    public void ShowPopUp(CollectionDefine item, int value)
    {
        title.Text = MenuManager.Localization(item.name);
        description.Text = MenuManager.Localization(item.describe);
        colImage.Look = "item/find_" + item.code;
        // A rarity outside 2 to 5 is named like rarity 1.
        rarityText.Text =
            PetTexts.JoinLabel("品质：", MenuManager.Localization(CollectionRarityUtils.TransferRarityText(item.rarity)));
        colValueText.Text = PetTexts.JoinLabel("收藏值：", Numbers.Format(value));
        colScopeText.Text = PetTexts.JoinLabel("估值：", $"{item.minValue}-{item.maxValue}");
        Open();
    }
}

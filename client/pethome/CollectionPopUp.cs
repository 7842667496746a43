namespace Velmora.Client.PetHome;

/// <summary>An item that a cat has found, and its story.</summary>
public sealed class CollectionPopUp()
    : Panel("", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    [Id] readonly Widget title = null!, rarityText = null!, colValueText = null!, colScopeText = null!,
        description = null!, colImage = null!;

    public void ShowPopUp(CollectionDefine find, int value)
    {
        title.Text = MenuManager.Localization(find.name);
        description.Text = MenuManager.Localization(find.describe);
        colImage.Look = "item/find_" + find.code;
        rarityText.Text =
            PetTexts.Labelled("品质：", MenuManager.Localization(CollectionRarityUtils.TransferRarityText(find.rarity)));
        colValueText.Text = PetTexts.Labelled("收藏值：", Numbers.Format(value));
        colScopeText.Text = PetTexts.Labelled("估值：", $"{find.minValue}-{find.maxValue}");
        Open();
    }
}

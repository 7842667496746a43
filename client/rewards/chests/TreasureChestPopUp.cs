/*
 * Fills its widgets from the TreasureChestInfo of the tapped chest type on each Show, then opens.
 */
namespace Velmora.Client.Rewards;

/// <summary>Shows what a chest may contain.</summary>
sealed class TreasureChestPopUp() : Panel("", "treasureChestPopUp")
{
    [Id] readonly Widget nameTxt = null!, icon = null!, cashTxt2 = null!, cards2 = null!, chestConfirm = null!;
    [Id] readonly Widget[] cardTxts = null!;

    protected override void OnCreate() => chestConfirm.Clicked += Close;

    public void Show(TreasureChestType type)
    {
        var info = TreasureChestInfo.Of(type);
        nameTxt.Text = MenuManager.Localization(info.name);
        icon.Look = TreasureChestView.PictureOf(type, isLarge: true);
        cashTxt2.Text = $"{info.cashRange[0]}-{info.cashRange[1]}";
        cards2.Text = "x" + Numbers.Format(info.cardCounts.Sum());
        // One index links the text widget, the card count and the quality name, so both lists need
        // at least as many entries as cardTxts. A quality with count 0 is hidden.
        for (int i = 0; i < cardTxts.Length; i++)
        {
            cardTxts[i].Visible = info.cardCounts[i] > 0;
            cardTxts[i].Text = $"x{info.cardCounts[i]} {MenuManager.Localization(TreasureChestInfo.Qualities[i])}";
        }
        Open();
    }
}

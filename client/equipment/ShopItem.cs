namespace Velmora.Client.Equipment;

/// <summary>A button for a commodity: in the shop, in an inventory slot, or for quick buying.</summary>
public sealed class ShopItem : Component
{
    const float DetailTime = 5;

    readonly Widget image;
    readonly Widget? nameTxt, coinsTxt, detailTxt;

    /// <summary>The shade behind a description.</summary>
    readonly Node? mask;

    /// <summary>The frame around the selected item.</summary>
    readonly Node? aperture;

    /// <summary>The mark on the item that the player wants to buy next.</summary>
    readonly Node? PreOrderIcon;

    /// <summary>Seconds until the description disappears.</summary>
    float showDetailTime;

    /// <summary>The index of the commodity.</summary>
    public int Index = -1;

    /// <summary>The inventory slot of the commodity, or -1.</summary>
    public int Slot = -1;

    public ShopItem(Node button)
    {
        image = button.Find<Widget>("image");
        nameTxt = button.FindOrNull("nameTxt") as Widget;
        coinsTxt = button.FindOrNull("coinsTxt") as Widget;
        detailTxt = button.FindOrNull("detailTxt") as Widget;
        mask = button.FindOrNull("mask");
        aperture = button.FindOrNull("aperture");
        PreOrderIcon = button.FindOrNull("PreOrderIcon");
    }

    public bool IsChosen { set => aperture!.Visible = value; }
    public bool IsPlanned { set => PreOrderIcon!.Visible = value; }

    public void SetIcon(int commodity)
    {
        Index = commodity;
        image.Look = "item/" + commodity;
        if (Node.FindOrNull("cell") is Widget cell)
        {
            // The better the item, the more precious the cell. "cell_2" is for heirlooms.
            cell.Look = EquipmentCatalogue.Column(commodity) switch { 1 => "cell_0", 2 => "cell_1", _ => "cell_3" };
        }
    }

    public void SetName(string name, int price)
    {
        nameTxt!.Text = name;
        SetPrice(price);
    }

    public void SetPrice(int price) => coinsTxt!.Text = Numbers.Format(price);

    /// <summary>Shows a description for a few seconds.</summary>
    public void SetDetailTxt(string text)
    {
        detailTxt!.Text = text;
        mask!.Visible = true;
        showDetailTime = DetailTime;
    }

    protected override void OnUpdate(float time)
    {
        if (showDetailTime > 0)
        {
            showDetailTime -= time;
            return;
        }
        if (mask is not { Visible: true }) return;
        detailTxt!.Text = "";
        mask.Visible = false;
    }

    /// <summary>Shows a piece of the line that connects a commodity with its components, from 1 to 6.</summary>
    public void ShowLine(int piece) => Node.Find("line" + piece).Visible = true;

    public void HideLines()
    {
        for (int i = 1; i <= 6; i++) Node.Find("line" + i).Visible = false;
    }
}

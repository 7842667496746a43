namespace Velmora.Client.PetHome;

/// <summary>
/// The button that rolls the dice. It shows the stake and the player's diamonds. The button is orange, or green while
/// the dice are rolled automatically.
/// </summary>
public sealed class DiceButton : Component
{
    const string OrangeButton = "roll_orange", GreenButton = "roll_green";

    [Id] readonly Widget buttonImage = null!, DiamondCountText = null!, rollPrice = null!, rollHint = null!;
    NumberLabel diamonds = null!, price = null!;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        diamonds = new(DiamondCountText);
        price = new(rollPrice);
    }

    /// <param name="isAutoOpen">whether the dice are rolled automatically</param>
    public void Show(bool isAutoOpen)
    {
        buttonImage.Look = isAutoOpen ? GreenButton : OrangeButton;
        rollHint.Text = MenuManager.Localization(isAutoOpen ? "点按停止" : "长按自动");
    }

    protected override void OnUpdate(float time)
    {
        diamonds.Show(UserManager.Instance.petInfo.diamond);
        price.Show(UserManager.Instance.DiceMultiple);
        PriceTag.ApplyStyle(Node, UserManager.Instance.DiceMultiple <= UserManager.Instance.petInfo.diamond);
    }
}

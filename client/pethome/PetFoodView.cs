namespace Velmora.Client.PetHome;

/// <summary>The window in which players buy food for a cat.</summary>
public sealed class PetFoodView() : PetShopView("foods", "食物 - ", static tables =>
    tables.foods.Select(static food => new PetProduct(food.id, "item/food_" + food.iconIndex, food.name, food.describe,
        food.price)))
{
    [Id] readonly Widget bowlText = null!;

    /// <summary>
    /// Opens the window. It says how much food is left in the bowl, because new food replaces the rest. If the bowl is
    /// empty, it says how long food lasts.
    /// </summary>
    public void Show(string catName, PetCatInfo cat, Action<int> onBuyClick)
    {
        var remainingFood = cat.food > 0 ? PetConfigInfo.OfGame.FindFoodConfig(cat.foodInfo.id) : null;
        bowlText.Text = remainingFood == null ? MenuManager.Localization("小口小口地吃，一碗能吃好几个小时，还会吃出钻石")
            : PetTexts.Format("碗里：{0}，还剩{1}/{fullBowl}。换新的，旧的就没了", MenuManager.Localization(remainingFood.name),
                cat.food);
        Show(catName, onBuyClick);
    }
}

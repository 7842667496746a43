namespace Velmora.Client.PetHome;

public sealed class PetFoodView() : PetWaresView("foods", "食物 - ", static tables =>
    tables.foods.Select(static food => new PetWare(food.id, "item/food_" + food.iconIndex, food.name, food.describe, food.price)));

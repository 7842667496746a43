namespace Velmora.Client.PetHome;

/// <summary>The window in which players buy toys for a cat.</summary>
public sealed class PetToyView() : PetShopView("toys", "玩具 - ", static tables =>
    tables.toys.Select(static toy => new PetProduct(toy.id, "item/toy_" + toy.iconIndex, toy.name, toy.describe,
        toy.silverFish)));

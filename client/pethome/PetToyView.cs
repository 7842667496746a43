namespace Velmora.Client.PetHome;

public sealed class PetToyView() : PetWaresView("toys", "玩具 - ", static tables =>
    tables.toys.Select(static toy => new PetWare(toy.id, "item/toy_" + toy.iconIndex, toy.name, toy.describe, toy.silverFish)));

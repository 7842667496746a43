namespace Velmora.Client.Heroes;

/// <summary>A row of cards. The card in the middle is selected. Players drag the row or tap a card.</summary>
/// <param name="fill">fills a card</param>
/// <param name="chooseSkin">called when another card has been selected</param>
sealed class HeroSkinManager(ScrollList cards, Action<Node, int> fill, Action<int> chooseSkin) : Component
{
    const float ScrollRate = 6.3f;  // moves the row by 10% of the remaining distance in 1/60 s
    const int EmptyPlaces = 2;      // an empty place at each end lets the outermost cards reach the middle

    /// <summary>Index of the selected card.</summary>
    int slidesIndex;

    protected override void OnCreate()
    {
        cards.Bind = (row, i) =>
        {
            bool isCard = i > 0 && i < cards.Count - 1;
            row.Alpha = isCard ? 1 : 0;
            if (!isCard) return;
            ((Widget)row).Look = i - 1 == slidesIndex ? "card_selected" : "card";
            fill(row, i - 1);
        };
        cards.OnTap(i => { if (i > 0 && i < cards.Count - 1) Choose(i - 1); });
    }

    /// <summary>Replaces the cards and selects one of them, without an animation.</summary>
    public void SetSlidesIndex(int index, int count)
    {
        cards.Count = count + EmptyPlaces;
        slidesIndex = index;
        cards.Offset = index * cards.Step.X;
        cards.Refresh();
    }

    protected override void OnUpdate(float time)
    {
        float targetOffset = slidesIndex * cards.Step.X;
        if (cards.IsMoving)
            Choose(Math.Clamp((int)MathF.Round(cards.Offset / cards.Step.X), 0, cards.Count - EmptyPlaces - 1));
        else if (Math.Abs(cards.Offset - targetOffset) < 1) cards.Offset = targetOffset;
        else cards.Offset += (targetOffset - cards.Offset) * (1 - MathF.Exp(-ScrollRate * time));
    }

    void Choose(int index)
    {
        if (index == slidesIndex) return;
        slidesIndex = index;
        cards.Refresh();
        chooseSkin(index);
    }
}

namespace Velmora.Client.Heroes;

/// <summary>Cards in a line, of which the one in the middle counts. They are dragged, or a tap brings one there.</summary>
/// <param name="fill">shows a card</param>
/// <param name="chooseSkin">another card counts now</param>
sealed class HeroSkinManager(ScrollList cards, Action<Node, int> fill, Action<int> chooseSkin) : Component
{
    const float Pace = 6.3f;                // a tenth of the way in each of 60 pictures a second
    const int Ends = 2;                     // an empty place at each end lets the outermost cards reach the middle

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

    /// <summary>Other cards, with one of them in the middle at once.</summary>
    public void SetSlidesIndex(int index, int count)
    {
        (cards.Count, slidesIndex) = (count + Ends, index);
        cards.Offset = index * cards.Step.X;
        cards.Refresh();
    }

    protected override void OnUpdate(float time)
    {
        float place = slidesIndex * cards.Step.X;
        if (cards.IsMoving) Choose(Math.Clamp((int)MathF.Round(cards.Offset / cards.Step.X), 0, cards.Count - Ends - 1));
        else if (Math.Abs(cards.Offset - place) < 1) cards.Offset = place;
        else cards.Offset += (place - cards.Offset) * (1 - MathF.Exp(-Pace * time));
    }

    void Choose(int index)
    {
        if (index == slidesIndex) return;
        slidesIndex = index;
        cards.Refresh();
        chooseSkin(index);
    }
}

using Velmora.Screen.Drawing;

namespace Velmora.Client.Match;

/// <summary>A golden line round the own hero: in a crowd his player finds him at once, whatever he wears.</summary>
sealed class Contour(EntityView hero)
{
    /// <summary>Canvas units from his own edge to that of the gold, and of the ink round it.</summary>
    const float Gold = 5, Ink = 7.5f;
    static readonly Color gold = new(255, 214, 64), ink = new(44, 24, 56);
    static readonly Vector2[] round = [new(-.8f, -.8f), new(.8f, -.8f), new(-.8f, .8f), new(.8f, .8f)];

    /// <summary>Few poses reach beyond it, and it costs half.</summary>
    static readonly Box room = new(.16f, .14f, .68f, .7f);

    /// <summary>So many times as large as he comes a hero has room there: giants are drawn smaller, and shown in their size.</summary>
    const float Largest = 1.2f;

    int group = -1, before = -1;

    float Size => Math.Max(1, hero.LookScale / EntityView.HeroScale / Largest);

    internal void DrawApart(Painter painter)
    {
        before = group;
        group = painter.NextGroup(out var at);
        if (group < 0) return;
        float whole = hero.LookScale;
        hero.LookScale /= Size;
        hero.DrawSolid(painter, at + EntityView.FeetInGroup(hero.World), hasShadow: false);
        hero.LookScale = whole;
        painter.Veil(at, Color.White);
    }

    /// <summary>His figure looks out from behind him on all sides.</summary>
    internal void Draw(Painter painter, Vector2 feet, float alpha)
    {
        if (before < 0) return;
        feet -= EntityView.FeetInGroup(hero.World) * Size;
        foreach (var way in round) painter.PutGroup(before, feet + way * Ink, ink * alpha, room, Size);
        foreach (var way in round) painter.PutGroup(before, feet + way * Gold, gold * alpha, room, Size);
    }
}

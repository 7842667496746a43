using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>Several buttons of which one is chosen. The looks of a chosen and of a free one are taken from how they are at the start.</summary>
public sealed class Tabs
{
    readonly IReadOnlyList<Widget> buttons;
    readonly (string Look, TextStyle Style) chosen, free;

    /// <param name="first">the button that the table shows as chosen</param>
    public Tabs(IReadOnlyList<Widget> buttons, int first = 0)
    {
        this.buttons = buttons;
        Chosen = first;
        var other = buttons[first == 0 && buttons.Count > 1 ? 1 : 0];
        (chosen, free) = ((buttons[first].Look, buttons[first].Style), (other.Look, other.Style));
        for (int i = 0; i < buttons.Count; i++)
        {
            int index = i;
            buttons[i].Clicked += () => Choose(index);
        }
    }

    public int Chosen { get; private set; }
    public event Action<int>? Changed;

    /// <param name="silent">shows the choice without telling anybody</param>
    public void Choose(int index, bool silent = false)
    {
        for (int i = 0; i < buttons.Count; i++) (buttons[i].Look, buttons[i].Style) = i == index ? chosen : free;
        if (index == Chosen) return;
        Chosen = index;
        if (!silent) Changed?.Invoke(index);
    }
}

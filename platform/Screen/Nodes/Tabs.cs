using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A group of buttons of which one is selected. The looks for
/// the selected and the other buttons are taken from the table.
/// </summary>
public sealed class Tabs
{
    readonly IReadOnlyList<Widget> buttons;
    readonly (string Look, TextStyle Style) onLook, offLook;

    /// <param name="first">the button that the table shows as selected</param>
    public Tabs(IReadOnlyList<Widget> buttons, int first = 0)
    {
        this.buttons = buttons;
        SelectedIndex = first;
        var other = buttons[first == 0 && buttons.Count > 1 ? 1 : 0];
        onLook = (buttons[first].Look, buttons[first].Style);
        offLook = (other.Look, other.Style);
        for (int i = 0; i < buttons.Count; i++)
        {
            int index = i;
            buttons[i].Clicked += () => Select(index);
        }
    }

    public int SelectedIndex { get; private set; }
    public event Action<int>? Changed;

    /// <param name="silent">shows the choice without raising <see cref="Changed"/></param>
    public void Select(int index, bool silent = false)
    {
        for (int i = 0; i < buttons.Count; i++) (buttons[i].Look, buttons[i].Style) = i == index ? onLook : offLook;
        if (index == SelectedIndex) return;
        SelectedIndex = index;
        if (!silent) Changed?.Invoke(index);
    }
}

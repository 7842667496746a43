using Velmora.Screen.Text;

namespace Velmora.Screen.Nodes;

/// <summary>
/// A group of buttons of which one is selected. The looks for
/// the selected and the other buttons are taken from the table.
/// </summary>
public sealed class Tabs
{
    readonly IReadOnlyList<Widget> buttons;
    readonly (string Look, TextStyle Style) selectedLook, unselectedLook;

    /// <param name="selectedIndex">the button that the table shows as selected</param>
    public Tabs(IReadOnlyList<Widget> buttons, int selectedIndex = 0)
    {
        this.buttons = buttons;
        SelectedIndex = selectedIndex;
        var unselectedButton = buttons[selectedIndex == 0 && buttons.Count > 1 ? 1 : 0];
        selectedLook = (buttons[selectedIndex].Look, buttons[selectedIndex].Style);
        unselectedLook = (unselectedButton.Look, unselectedButton.Style);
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
        for (int i = 0; i < buttons.Count; i++)
            (buttons[i].Look, buttons[i].Style) = i == index ? selectedLook : unselectedLook;
        if (index == SelectedIndex) return;
        SelectedIndex = index;
        if (!silent) Changed?.Invoke(index);
    }
}

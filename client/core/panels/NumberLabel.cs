namespace Velmora.Client.Core;

/// <summary>A label for a whole number. Its text is set only when the number changes.</summary>
sealed class NumberLabel(Widget label, string unit = "")
{
    int last = int.MinValue;

    public Widget Label => label;

    public void Show(int number)
    {
        if (number == last) return;
        last = number;
        label.Text = Numbers.Format(number) + unit;
    }

    public void Clear()
    {
        if (last == int.MinValue && label.Text == "") return;
        (last, label.Text) = (int.MinValue, "");
    }
}

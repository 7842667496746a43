namespace Velmora.Client.Core;

/// <summary>A label for a whole number. Its text is set only when the number changes.</summary>
sealed class NumberLabel(Widget label, string unit = "")
{
    int lastNumber = int.MinValue;

    public Widget Label => label;

    public void Show(int number)
    {
        if (number == lastNumber) return;
        lastNumber = number;
        label.Text = Numbers.Format(number) + unit;
    }

    public void Clear()
    {
        if (lastNumber == int.MinValue && label.Text == "") return;
        lastNumber = int.MinValue;
        label.Text = "";
    }
}

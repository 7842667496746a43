namespace Velmora.Client.Core;

/// <summary>A switch that shows one of two nodes.</summary>
[PartnerApi]
public sealed class ToggleTool : Component
{
    public required Node onObj { get; init; }
    public required Node offObj { get; init; }
    public required Toggle toggle { get; init; }

    protected override void OnStart() => toggle.Changed += isOn => (onObj.Visible, offObj.Visible) = (isOn, !isOn);
}

/// <summary>A button that shows hidden nodes and hides visible ones.</summary>
[PartnerApi]
public sealed class UIToggler : Component
{
    public required List<Node> elements { get; init; }

    public void Toggle()
    {
        foreach (var element in elements) element.Visible = !element.IsShown;
    }
}

using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A bar above a unit, or a panel of the screen that shows a unit.</summary>
public sealed unsafe class CharacterUIObserver
{
    readonly UIElement[] elements;
    readonly Node? health;

    /// <param name="widgets">
    /// the node that contains the widgets; the ID of each is the name of the <see cref="UIElementPropertyType"/> that
    /// it shows
    /// </param>
    public CharacterUIObserver(Node widgets)
    {
        Widgets = widgets;
        var foundElements = new List<UIElement>();
        foreach (var type in Enum.GetValues<UIElementPropertyType>())
        {
            if (widgets.FindOrNull(type.ToString()) is not Widget widget) continue;
            var inverseFill = type == UIElementPropertyType.Health ? widgets.FindOrNull("InverseFill") as Widget : null;
            foundElements.Add(new(type, widget, inverseFill));
        }
        elements = [.. foundElements];
        health = widgets.FindOrNull(nameof(UIElementPropertyType.Health));
    }

    public Node Widgets { get; }

    /// <summary>Whether this is the bar above a unit, and not a panel of the screen.</summary>
    public bool IsBar => health != null;

    public void UpdateData(in CharacterProxy unit, UISettings settings, Fp time)
    {
        var colour = ColourOf(unit, settings, out var lostHealthColour);
        foreach (var element in elements)
        {
            element.UpdateData(unit, time);
            if (element.Type != UIElementPropertyType.Health) continue;
            element.SetColor(colour);
            element.SetInverseColor(lostHealthColour);
        }
    }

    static Color ColourOf(in CharacterProxy unit, UISettings settings, out Color lostHealthColour)
    {
        bool isFriend = unit.CharacterData->TeamID == ForOfWar.Instance?.teamID;
        lostHealthColour = isFriend ? settings.HeroTeamHealthInverseColor : settings.HeroEnemyTeamHealthInverseColor;
        if (unit.CharacterData->Type == UnitType.NPC) return settings.NPCHealthColor;
        if (unit.PlayerData == null)
            return isFriend ? settings.MinionFriendTeamHealthColor : settings.MinionEnemyTeamHealthColor;
        if (GameManager.IsLocalPlayer(unit.Entity, true)) return settings.LocalPlayerHealthColor;
        return isFriend ? settings.HeroFriendTeamHealthColor : settings.HeroEnemyTeamHealthColor;
    }

    /// <summary>Places the bar so that the middle of its health strip is above the unit.</summary>
    public void RepositionHealthBar(Vector2 head)
    {
        float stripMiddle = health!.Position.X + health.Size.X * (.5f - health.Pivot.X)
            + health.Parent!.Size.X * health.Anchor.X;
        Widgets.Anchor = Vector2.Zero;
        Widgets.Pivot = new(0, 1);
        Widgets.Position = head - new Vector2(stripMiddle, 0);
    }
}

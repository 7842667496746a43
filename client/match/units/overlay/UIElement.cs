using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// A property of a unit. The widget that shows it has the same name. <see cref="UIElementPropertyType.Spliter"/> stands
/// for the marks that divide the health bar.
/// </summary>
public enum UIElementPropertyType
{
    Health, Energy, Nick, Level, Stats, AutoAttack, SpecialAttack, XP, InventoryItem, Cooldown, State, Spliter, Shield,
}

/// <summary>
/// Shows one property of a unit in a widget of a bar or panel. The widget only changes when the value has changed.
/// </summary>
/// <param name="inverseFill">the widget that shows the missing health; null for other properties</param>
public sealed unsafe class UIElement(UIElementPropertyType type, Widget fill, Widget? inverseFill)
{
    const float MaxInstantChange = .005f, GlideSpeed = 14, NotchHealth = 1000;

    readonly NameLine? nameLine = type == UIElementPropertyType.State ? new(fill) : null;
    float lastFill = -1000;                     // negative: nothing has been shown yet
    int lastNumber = -1;

    public UIElementPropertyType Type => type;

    public void UpdateData(in CharacterProxy unit, Fp time)
    {
        ref readonly var data = ref *unit.CharacterData;
        ref readonly var stats = ref data.BaseStats;
        float health = stats.Health.ModifiedValue.ToFloat();
        float max = (stats.Health.MaxValue + stats.Health.Modifier).ToFloat();
        float shield = (stats.Shield.Value + stats.MagicShield.Value).ToFloat();
        // The shield is shown to the right of the health. If both don't fit into the bar, less health is shown.
        float shownHealth = shield > 0 && shield + health > max ? max - shield : health;
        switch (type)
        {
            case UIElementPropertyType.Health:
                Glide(max > 0 ? shownHealth / max : 0, data.IsDead, time.ToFloat());
                break;
            case UIElementPropertyType.Shield:
                fill.Visible = shield > 0;
                if (shield > 0) SetFill((shield + shownHealth) / max);
                break;
            case UIElementPropertyType.Spliter: SetNotches(max); break;
            case UIElementPropertyType.Energy when unit.PlayerData != null:
                SetFill(Fp.SafeDiv(stats.Energy.Value, stats.Energy.MaxValue).ToFloat());
                break;
            case UIElementPropertyType.XP when unit.PlayerData != null:
                SetFill(Fp.SafeDiv(data.XP, data.LevelXP).ToFloat());
                break;
            case UIElementPropertyType.Level when unit.PlayerData != null: SetNumber(data.Level + 1); break;
            case UIElementPropertyType.Cooldown:
                bool isWaiting = data.IsDead && GameManager.IsLocalPlayer(unit.Entity, true);
                SetNumber(isWaiting ? (int)data.Cooldown + 1 : 0);
                break;
            case UIElementPropertyType.State when unit.PlayerData != null: nameLine!.Update(unit); break;
        }
    }

    /// <summary>Shows a number; hides 0.</summary>
    void SetNumber(int number)
    {
        if (number == lastNumber) return;
        lastNumber = number;
        fill.Text = number == 0 ? "" : Numbers.Format(number);
    }

    void SetNotches(float maxHealth)
    {
        if ((int)maxHealth == lastNumber) return;
        lastNumber = (int)maxHealth;
        fill.Detail = fill.Detail with { Of = maxHealth / NotchHealth };
    }

    public void SetColor(Color colour) => fill.Tint = colour;

    public void SetInverseColor(Color colour)
    {
        if (inverseFill != null) inverseFill.Tint = colour;
    }

    void SetFill(float share)
    {
        share = Math.Clamp(share, 0, 1);
        if (share == lastFill) return;
        lastFill = share;
        fill.Fill = share;
        if (inverseFill != null) inverseFill.Fill = share - 1;          // negative: from the right
    }

    /// <summary>
    /// Moves the bar smoothly to its new value. Small changes, a full bar and death are shown at once.
    /// </summary>
    void Glide(float share, bool isDead, float time)
    {
        float change = share - lastFill;
        bool isInstant = isDead || share > .999f || Math.Abs(change) <= MaxInstantChange || lastFill < 0;
        SetFill(isInstant ? share : lastFill + change * Math.Min(1, time * GlideSpeed));
    }
}

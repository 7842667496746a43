using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

public enum UIElementPropertyType { Health, Energy, Nick, Level, Stats, AutoAttack, SpecialAttack, XP, InventoryItem,
    Cooldown, State, Spliter, Shield }

/// <summary>
/// A widget of a bar or panel that shows one property of a unit. It is only written when the value has changed.
/// </summary>
public sealed unsafe class UIElement(UIElementPropertyType type, Widget fill, Widget? inverseFill)
{
    const float Jump = .005f, GlideSpeed = 14, NotchHealth = 1000;

    readonly NameLine? line = type == UIElementPropertyType.State ? new(fill) : null;
    float lastFill = -1000;
    int lastNumber = -1;

    public UIElementPropertyType Type => type;

    public void UpdateData(in CharacterProxy unit, Fp time)
    {
        ref readonly var data = ref *unit.CharacterData;
        ref readonly var stats = ref data.BaseStats;
        float health = stats.Health.ModifiedValue.ToFloat();
        float max = (stats.Health.MaxValue + stats.Health.Modifier).ToFloat();
        float shield = (stats.Shield.Value + stats.MagicShield.Value).ToFloat();
        // The shield follows the health in the bar. If the bar is full, the health makes room for it.
        float seen = shield > 0 && shield + health > max ? max - shield : health;
        switch (type)
        {
            case UIElementPropertyType.Health: Glide(max > 0 ? seen / max : 0, data.IsDead, time.ToFloat()); break;
            case UIElementPropertyType.Shield:
                fill.Visible = shield > 0;
                if (shield > 0) SetFill((shield + seen) / max);
                break;
            case UIElementPropertyType.Spliter:
                if (Changes((int)max)) fill.Detail = fill.Detail with { Of = max / NotchHealth };
                break;
            case UIElementPropertyType.Energy when unit.PlayerData != null: SetFill(Fp.SafeDiv(stats.Energy.Value,
                stats.Energy.MaxValue).ToFloat()); break;
            case UIElementPropertyType.XP
                when unit.PlayerData != null: SetFill(Fp.SafeDiv(data.XP, data.LevelXP).ToFloat()); break;
            case UIElementPropertyType.Level when unit.PlayerData != null:
                if (Changes(data.Level + 1)) fill.Text = Numbers.Format(data.Level + 1);
                break;
            case UIElementPropertyType.Cooldown:
                int left = data.IsDead && GameManager.IsLocalPlayer(unit.Entity, true) ? (int)data.Cooldown + 1 : 0;
                if (Changes(left)) fill.Text = left == 0 ? "" : Numbers.Format(left);
                break;
            case UIElementPropertyType.State when unit.PlayerData != null: line!.Update(unit); break;
        }
    }

    bool Changes(int number)
    {
        if (number == lastNumber) return false;
        lastNumber = number;
        return true;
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
        fill.Fill = lastFill = share;
        if (inverseFill != null) inverseFill.Fill = share - 1;
    }

    /// <summary>
    /// Moves the bar smoothly to its new value. Small changes, a full bar and death are shown at once.
    /// </summary>
    void Glide(float share, bool isDead, float time)
    {
        float change = share - lastFill;
        bool jumps = isDead || share > .999f || Math.Abs(change) <= Jump || lastFill < 0;
        SetFill(jumps ? share : lastFill + change * Math.Min(1, time * GlideSpeed));
    }
}

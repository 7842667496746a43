using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A row of the scoreboard with a hero's attributes.</summary>
public sealed unsafe class AttributeItem : HeroRow
{
    readonly NumberLabel health, physics, magic, physicalResistance, magicResistance;

    public AttributeItem(Node widgets) : base(widgets)
    {
        (health, physics, magic) = (FindNumber("health"), FindNumber("physics"), FindNumber("magic"));
        (physicalResistance, magicResistance) = (FindNumber("physicalResistance"), FindNumber("magicResistance"));
    }

    public void SetInfo(Frame frame, int localTeamID, in CharacterProxy hero)
    {
        Show(frame, localTeamID, hero);
        ref readonly var stats = ref hero.CharacterData->BaseStats;
        health.Show((int)stats.Health.MaxValue);
        physics.Show(Math.Abs((int)(stats.BaseDamage.ModifiedValue + stats.PhysicalDamage.ModifiedViewValue)));
        magic.Show(Math.Abs((int)stats.MagicDamage.ModifiedValue));
        physicalResistance.Show((int)stats.PhysicalResistance.ModifiedViewValue);
        magicResistance.Show((int)stats.MagicResistance.ModifiedViewValue);
    }
}

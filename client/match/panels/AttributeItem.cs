using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A row of the scoreboard with a hero's attributes.</summary>
public sealed unsafe class AttributeItem : HeroRow
{
    readonly NumberLabel health, physics, magic, physicalResistance, magicResistance;

    public AttributeItem(Node widgets) : base(widgets)
    {
        health = FindNumber("health");
        physics = FindNumber("physics");
        magic = FindNumber("magic");
        physicalResistance = FindNumber("physicalResistance");
        magicResistance = FindNumber("magicResistance");
    }

    public void SetInfo(Frame frame, int localTeamID, in CharacterProxy hero)
    {
        Show(frame, localTeamID, hero);
        ref readonly var stats = ref hero.CharacterData->BaseStats;
        health.Show((int)stats.Health.MaxValue);
        physics.Show(Math.Abs((int)(stats.BaseDamage.ModifiedViewValue + stats.PhysicalDamage.ModifiedViewValue)));
        magic.Show(Math.Abs((int)stats.MagicDamage.ModifiedViewValue));
        physicalResistance.Show((int)stats.PhysicalResistance.ModifiedViewValue);
        magicResistance.Show((int)stats.MagicResistance.ModifiedViewValue);
    }
}

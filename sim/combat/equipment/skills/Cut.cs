namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Physical penetration; all but the small variant grow by level.</summary>
    void Cut()
    {
        Stats.PhysicalPierceThrough.Modifier += IsSmall ? 60 : 8 * Level + 58;
    }
}

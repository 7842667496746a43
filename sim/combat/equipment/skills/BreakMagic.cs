namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Adds magic penetration.</summary>
    void BreakMagic()
    {
        Stats.MagicPierceThrough.Modifier += 60;
    }
}

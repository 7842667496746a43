namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>Magic penetration.</summary>
    void BreakMagic()
    {
        Stats.MagicPierceThrough.Modifier += 60;
    }
}

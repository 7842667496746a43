using Velmora.Engine;

namespace Velmora.Sim;

readonly ref partial struct EquipRun
{
    /// <summary>One deadly hit is ignored, and nothing hurts for a moment after it.</summary>
    [Spawns(1)]
    void DarkCurtain()
    {
        if (!unit.ResetFamousKnifeCD)
        {
            unit.IsImmuneFatalHurt = true;
            return;
        }
        Fp time = Inventory.IsRemoteHero(frame, owner) ? Fp.Half : 1;
        unit.Protect(time);
        timer.Reset();
        SpawnAllFor(frame.Exists(Taken.Target) ? Taken.Target : owner, time);   // the ignored hit is in no log
    }
}

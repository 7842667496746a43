using Velmora.Engine;

namespace Velmora.Sim;

// Skill levels. Each level of the hero allows one more skill level. The third skill becomes available later than the
// other two.
public partial struct CharacterData
{
    public readonly bool HasSkillPoint =>
        InputInfo.Skill1Level + InputInfo.Skill2Level + InputInfo.Skill3Level <= Level;

    /// <summary>Returns the level up to which a hero can learn a skill.</summary>
    /// <param name="level">level of the hero, from 0</param>
    internal static int MaxSkillLevel(int level, int skill)
    {
        if (level is < 0 or > MaxLevel) level = MaxLevel;
        return skill == 3 ? (level + 1) / 4 : Math.Min(level / 2 + 1, 6);
    }

    /// <summary>Returns the number of levels of a skill.</summary>
    public static int GetLevelCount(int skill) => MaxSkillLevel(MaxLevel, skill);

    /// <summary>Raises a skill by one level. Returns false if the hero's level doesn't allow it yet.</summary>
    internal bool LevelUpSkill(int skill)
    {
        if (skill is < 1 or > 3) return false;
        ref int skillLevel = ref InputInfo.Skill3Level;
        if (skill == 1) skillLevel = ref InputInfo.Skill1Level;
        else if (skill == 2) skillLevel = ref InputInfo.Skill2Level;
        if (skillLevel >= MaxSkillLevel(Level, skill)) return false;
        skillLevel++;
        return true;
    }

    /// <summary>Resets the hero to the first level, for practice mode.</summary>
    internal unsafe void ResetLevel(Frame frame, EntityRef entity, int slot)
    {
        ref var health = ref BaseStats.Health;
        bool isAlive = !IsDead;
        InheritAttributeBonus(frame, slot, -Level);
        health.MaxValue -= Level * LevelUpStats.HealthAdd;
        if (isAlive) health.Value = health.MaxValue;
        Grow(ref BaseStats.BaseDamage, -(Level * LevelUpStats.BaseDamageAdd));
        Grow(ref BaseStats.PhysicalResistance, -(Level * LevelUpStats.PhysicalResistanceAdd));
        Grow(ref BaseStats.MagicResistance, -(Level * LevelUpStats.MagicResistanceAdd));
        var inventory = frame.Find<Inventory>(entity);
        if (inventory != null) inventory->RecalculateCappedStats(frame, ref BaseStats);
        Level = 0;
        XP = 0;
        LevelXP = GetLevelXP(1);
        InputInfo.Skill1Level = 0;
        InputInfo.Skill2Level = 0;
        InputInfo.Skill3Level = 0;
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>A hero learns one step of a skill with each level, the third skill later than the others.</summary>
public partial struct CharacterData
{
    public readonly bool HasSkillPoint => InputInfo.Skill1Level + InputInfo.Skill2Level + InputInfo.Skill3Level <= Level;

    /// <param name="level">of the hero, counted from 0</param>
    internal static int MaxSkillLevel(int level, int skill)
    {
        if (level is < 0 or > MaxLevel) level = MaxLevel;
        return skill == 3 ? (level + 1) / 4 : Math.Min(level / 2 + 1, 6);
    }

    /// <summary>How many steps a skill has.</summary>
    public static int MostLevels(int skill) => MaxSkillLevel(MaxLevel, skill);

    /// <summary>False when the skill can't be raised yet.</summary>
    internal bool LevelUpSkill(int skill)
    {
        if (skill is < 1 or > 3) return false;
        ref int learned = ref skill == 1 ? ref InputInfo.Skill1Level : ref skill == 2 ? ref InputInfo.Skill2Level : ref InputInfo.Skill3Level;
        if (learned >= MaxSkillLevel(Level, skill)) return false;
        learned++;
        return true;
    }

    /// <summary>For practice: back to the first level.</summary>
    internal unsafe void ResetLevel(Frame frame, EntityRef entity, int slot)
    {
        ref var health = ref BaseStats.Health;
        bool lives = !IsDead;
        InheritAttributeBonus(frame, slot, -Level);
        health.MaxValue -= Level * LevelUpStats.HealthAdd;
        if (lives) health.Value = health.MaxValue;
        Grow(ref BaseStats.BaseDamage, -(Level * LevelUpStats.BaseDamageAdd));
        Grow(ref BaseStats.PhysicalResistance, -(Level * LevelUpStats.PhysicalResistanceAdd));
        Grow(ref BaseStats.MagicResistance, -(Level * LevelUpStats.MagicResistanceAdd));
        var inventory = frame.Find<Inventory>(entity);
        if (inventory != null) inventory->Refit(frame, ref BaseStats);
        Level = 0;
        XP = 0;
        LevelXP = GetLevelXP(1);
        InputInfo.Skill1Level = InputInfo.Skill2Level = InputInfo.Skill3Level = 0;
    }
}

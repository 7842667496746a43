namespace Velmora.Sim;

public static class AbilityTypes
{
    extension(AbilityType type)
    {
        /// <summary>Whether this is a basic attack, strengthened or not. All other types count as skills.</summary>
        public bool IsAttack => type is AbilityType.Attack or AbilityType.Attack_Strengthen;

        public bool IsStrengthened => type is >= AbilityType.Attack_Strengthen and <= AbilityType.Skill_3_Strengthen;

        /// <summary>The strengthened form of a basic attack or skill.</summary>
        public AbilityType StrengthenedForm => type + (AbilityType.Attack_Strengthen - AbilityType.Attack);

        /// <summary>The ability that a strengthened form replaces.</summary>
        public AbilityType NormalForm => type - (AbilityType.Attack_Strengthen - AbilityType.Attack);
    }
}

public partial struct InputInfo
{
    /// <summary>
    /// Returns the level of a skill. Its strengthened form has the same level. Returns -1 for abilities without levels.
    /// </summary>
    public readonly int LevelOf(AbilityType type) => type switch
    {
        AbilityType.Skill_1 or AbilityType.Skill_1_Strengthen => Skill1Level,
        AbilityType.Skill_2 or AbilityType.Skill_2_Strengthen => Skill2Level,
        AbilityType.Skill_3 or AbilityType.Skill_3_Strengthen => Skill3Level,
        _ => -1,
    };
}

using Velmora.Engine;

namespace Velmora.Sim;

public sealed partial class AiHeroConfig
{
    /// <summary>Damage that bots expect from heroes that the table doesn't contain.</summary>
    static readonly Hero DefaultHero = new()
    {
        DamageAttack = 150, DamageSkill1 = 200, DamageSkill2 = 350, DamageSkill3 = 500
    };

    Dictionary<string, Hero>? heroesByName;

    /// <summary>Returns the damage that bots expect from one use of an ability.</summary>
    public Fp GetDamage(string? name, AbilityType type)
    {
        var hero = Find(name);
        return type switch
        {
            AbilityType.Attack => hero.DamageAttack,
            AbilityType.Skill_1 => hero.DamageSkill1,
            AbilityType.Skill_2 => hero.DamageSkill2,
            AbilityType.Skill_3 => hero.DamageSkill3,
            _ => 0,
        };
    }

    // If two rows have the same name, the last one counts.
    Hero Find(string? name)
    {
        if (heroesByName == null)
        {
            var rows = new Dictionary<string, Hero>();
            foreach (var hero in Heros) rows[hero.Name] = hero;
            heroesByName = rows;
        }
        return name != null && heroesByName.TryGetValue(name, out var row) ? row : DefaultHero;
    }
}

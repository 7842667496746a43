using Velmora.Engine;

namespace Velmora.Sim;

[Flags]
public enum HeroType { Tank = 1, Warriors = 2, Assassins = 4, Mage = 8, Shooter = 16 }

/// <summary>Texts and pictures of a hero for the client, and other information that match rules don't use.</summary>
public sealed class HeroInfo : Asset
{
    /// <summary>Position in the list of heroes.</summary>
    public int Index { get; internal set; } = -1;

    /// <summary>Name of the hero's folder in the data, and of its look and sounds.</summary>
    public string Folder { get; internal set; } = "";

    /// <summary>Key of the hero's texts and of stored builds.</summary>
    public string HeroName = "";

    /// <summary>Role of the hero. Bots with the same role play alike.</summary>
    public HeroType Role;

    /// <summary>Ratings that players see, from 1 to 5.</summary>
    public HeroMarks Marks = new();

    /// <summary>Price in the shop. If left out, every player owns the hero.</summary>
    public HeroPrice? Price;

    /// <summary>Skins, in the order of their looks.</summary>
    public HeroSkin[] Skins = [];

    /// <summary>The three skills and the passive.</summary>
    public SkillInfo[] Skills = [];

    /// <summary>Damage that bots expect from the hero.</summary>
    public HeroDamage BotDamage = new();

    /// <summary>
    /// Whether the hero can be chosen at random. Heroes that heroes/first_matches.json lists as NotDrawn can't.
    /// </summary>
    public bool CanBeRandom { get; internal set; } = true;

    public AssetRefEntityPrototype Prototype { get; internal set; }

    /// <summary>Identifies the hero in matches and their records, no matter which skin it wears.</summary>
    public AssetRefPlayerInfo Player { get; internal set; }
}

/// <summary>Ratings of a hero, from 1 to 5.</summary>
public sealed class HeroMarks
{
    /// <summary>Rating from 1 to 5.</summary>
    public int Difficulty, Damage, Survival, Assist;
}

/// <summary>Price of a hero or skin.</summary>
public class HeroPrice
{
    /// <summary>Price in this currency. 0: not for sale in this currency.</summary>
    public int Coins, Vouchers;
}

public sealed class HeroSkin : HeroPrice
{
    /// <summary>Word placed before the hero's name.</summary>
    public string Name = "";

    public AssetRefEntityPrototype Prototype { get; internal set; }
}

public sealed class HeroDamage
{
    /// <summary>Damage of one hit at the first level, as a positive number.</summary>
    public Fp DamageAttack, DamageSkill1, DamageSkill2, DamageSkill3;
}

/// <summary>Values in a skill's description: the number with its growth and bonus, and the cooldown.</summary>
public sealed class SkillInfo
{
    /// <summary>Key of the skill's texts.</summary>
    public string Name = "";

    /// <summary>
    /// Skill object whose damage, healing or shield the description shows. If left out, the skill's own object.
    /// </summary>
    public string Number = "";

    /// <summary>
    /// Hides the description while the button of a learnt skill is held, because players often hold it for long.
    /// </summary>
    public bool InvisibleOnTouch;

    public Fp Value { get; internal set; }
    public Fp AddPerLevel { get; internal set; }
    public AttributeBonusType AttributeBonusType { get; internal set; }
    public Fp AttributeBonusValue { get; internal set; }
    public Fp AttributeBonusValue2 { get; internal set; }
    public Fp Cd { get; internal set; }
    public Fp CdAddPerLevel { get; internal set; }

    /// <summary>Returns the number that the description shows for a hero with these stats.</summary>
    /// <param name="level">level of the skill</param>
    public int NumberFor(in CharacterStats stats, int level)
    {
        // Attack is negative, so subtracting the bonus increases the number.
        Fp physical = stats.BaseDamage.ModifiedValue + stats.PhysicalDamage.ModifiedValue;
        Fp magic = stats.MagicDamage.ModifiedValue;
        Fp bonus = AttributeBonusType switch
        {
            AttributeBonusType.Physical => AttributeBonusValue * physical,
            AttributeBonusType.Magic => AttributeBonusValue * magic,
            AttributeBonusType.PhysicalMagic => AttributeBonusValue * physical + AttributeBonusValue2 * magic,
            _ => 0,
        };
        return (int)(Value + AddPerLevel * Math.Max(level - 1, 0) - bonus);
    }
}

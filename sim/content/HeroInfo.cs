using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Roles of heroes.</summary>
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

    /// <summary>Skins. The first one has the look look_1.svg, the second one look_2.svg, and so on.</summary>
    public HeroSkin[] Skins = [];

    /// <summary>The three skills and the passive.</summary>
    public SkillInfo[] Skills = [];

    /// <summary>Damage that bots expect from the hero.</summary>
    public HeroDamage BotDamage = new();

    /// <summary>
    /// Whether the hero can be chosen at random. Heroes that heroes/first_matches.json lists as NotDrawn can't.
    /// </summary>
    public bool CanBeRandom { get; internal set; } = true;

    /// <summary>Prototype of the hero without a skin.</summary>
    public AssetRefEntityPrototype Prototype { get; internal set; }

    /// <summary>Identifies the hero in matches and their records, whichever skin it wears.</summary>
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

/// <summary>A skin of a hero, with its price.</summary>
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
    /// Whether the description is hidden while the player holds the button of a learnt skill. Use this for skills whose
    /// button players often hold for long.
    /// </summary>
    public bool InvisibleOnTouch;

    /// <summary>The number at the first level, without a bonus.</summary>
    public Fp Value { get; internal set; }
    /// <summary>Added to the number for each level above the first.</summary>
    public Fp AddPerLevel { get; internal set; }
    /// <summary>The hero's stat that increases the number.</summary>
    public AttributeBonusType AttributeBonusType { get; internal set; }
    /// <summary>Share of this stat that is added to the number.</summary>
    public Fp AttributeBonusValue { get; internal set; }
    /// <summary>For the type PhysicalMagic: share of the magic attack that is added to the number.</summary>
    public Fp AttributeBonusValue2 { get; internal set; }
    /// <summary>Cooldown in seconds at the first level.</summary>
    public Fp Cd { get; internal set; }
    /// <summary>Seconds added to the cooldown for each level above the first.</summary>
    public Fp CdAddPerLevel { get; internal set; }

    /// <summary>Returns the number that the description shows for a hero with these stats.</summary>
    /// <param name="level">level of the skill</param>
    public int CalculateNumber(in CharacterStats stats, int level)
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

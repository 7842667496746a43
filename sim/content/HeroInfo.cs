using Velmora.Engine;

namespace Velmora.Sim;

[Flags]
public enum HeroType { Tank = 1, Warriors = 2, Assassins = 4, Mage = 8, Shooter = 16 }

/// <summary>What the game shows of a hero outside the rules of the match.</summary>
public sealed class HeroInfo : Asset
{
    /// <summary>Its place in the list of heroes.</summary>
    public int Index { get; internal set; } = -1;

    /// <summary>Its folder in the data, which also names its look and sounds.</summary>
    public string Folder { get; internal set; } = "";

    /// <summary>Key of its texts and stored builds.</summary>
    public string HeroName = "";

    /// <summary>What he is good at; bots of a role play alike.</summary>
    public HeroType Role;

    /// <summary>How he is described, from 1 to 5.</summary>
    public HeroMarks Marks = new();

    /// <summary>Null: everybody owns this hero.</summary>
    public HeroPrice? Price;

    /// <summary>His other clothes, in the order of their looks.</summary>
    public HeroSkin[] Skins = [];

    /// <summary>The three skills and the passive.</summary>
    public SkillInfo[] Skills = [];

    /// <summary>How hard it hits, as bots judge it.</summary>
    public HeroDamage BotDamage = new();

    /// <summary>Chance may give it to anybody, see <see cref="FirstMatches"/>.</summary>
    public bool IsDrawn { get; internal set; } = true;

    public AssetRefEntityPrototype Prototype { get; internal set; }

    /// <summary>What matches and their records call the hero by, whatever he wears.</summary>
    public AssetRefPlayerInfo Player { get; internal set; }
}

/// <summary>From 1 to 5.</summary>
public sealed class HeroMarks
{
    /// <summary>From 1 to 5.</summary>
    public int Difficulty, Damage, Survival, Assist;
}

/// <summary>0: not sold for this.</summary>
public class HeroPrice
{
    /// <summary>0: not sold for this.</summary>
    public int Coins, Vouchers;
}

public sealed class HeroSkin : HeroPrice
{
    /// <summary>The word that stands before the hero's name.</summary>
    public string Name = "";

    public AssetRefEntityPrototype Prototype { get; internal set; }
}

public sealed class HeroDamage
{
    /// <summary>Damage of a hit, positive, at the first level.</summary>
    public Fp DamageAttack, DamageSkill1, DamageSkill2, DamageSkill3;
}

/// <summary>A skill as its description shows it: the number in the text with its growth and bonus, and the cooldown.</summary>
public sealed class SkillInfo
{
    /// <summary>Key of its words.</summary>
    public string Name = "";

    /// <summary>The skill object whose damage, healing or shield the description names; the skill's own unless given.</summary>
    public string Number = "";

    /// <summary>Its button is often held for long: once it is learned, holding it tells nothing of it.</summary>
    public bool InvisibleOnTouch;

    public Fp Value { get; internal set; }
    public Fp AddPerLevel { get; internal set; }
    public AttributeBonusType AttributeBonusType { get; internal set; }
    public Fp AttributeBonusValue { get; internal set; }
    public Fp AttributeBonusValue2 { get; internal set; }
    public Fp Cd { get; internal set; }
    public Fp CdAddPerLevel { get; internal set; }

    /// <summary>What its description promises a hero of these stats.</summary>
    /// <param name="level">of the skill</param>
    public int NumberFor(in CharacterStats stats, int level)
    {
        // Damage is a negative change of health, so a bonus taken away makes the number larger.
        Fp physical = stats.BaseDamage.ModifiedValue + stats.PhysicalDamage.ModifiedValue, magic = stats.MagicDamage.ModifiedValue;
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

/*
 * Compares hero content with the skill texts: for each hero it joins all skill descriptions, then
 * looks in them for the health percentage of every matching effect in the hero's folder.
 * Mismatches are collected, so one run lists them all.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Heroes;

public sealed unsafe class SkillTextTests
{
    /// <summary>
    /// The damage number in a description doesn't include the share that depends on health. So the text must mention
    /// this share.
    /// </summary>
    [Fact]
    public void Skill_descriptions_mention_damage_that_grows_with_the_attackers_health()
    {
        using var test = new TestScene();
        var errors = new List<string>();
        foreach (var hero in GameData.Heroes)
        {
            string descriptions = string.Join(' ', hero.Skills.Select(skill => SkillTexts.Describe(skill, default, 1)));
            foreach (var prototype in GameData.Content.Assets.All<EntityPrototype>())
            {
                // The closing slash keeps a folder "ab" from matching a hero whose folder is "a".
                if (!prototype.Name.StartsWith($"heroes/{hero.Folder}/", StringComparison.Ordinal)) continue;
                var item = prototype.Find<ItemData>();
                if (item == null) continue;
                foreach (ref var effect in prototype.Open(item->Active))
                {
                    // Field tells which member of the union is set, so it is tested before Stats
                    // or MaxHealth is read.
                    if (effect.Field != EffectData.STATS
                        || effect.Stats.AttributeBonus.Field != AttributeBonus.MAXHEALTH) continue;
                    double percent = effect.Stats.AttributeBonus.MaxHealth.Value.ToDouble() * 100;
                    // A bonus of .125 gives "+12.5%" and .05 gives "+5%". The invariant culture
                    // keeps the decimal point on any machine.
                    string share = FormattableString.Invariant($"+{percent:0.#}%");
                    if (!descriptions.Contains(share)) errors.Add($"{prototype.Name}: {share}");
                }
            }
        }
        Assert.Empty(errors);
    }
}

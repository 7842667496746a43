using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Heroes;

public sealed unsafe class SkillTextTests
{
    /// <summary>The number in a description has no share of it.</summary>
    [Fact]
    public void What_a_blow_gains_by_the_health_of_who_strikes_stands_beside_its_number()
    {
        using var test = new TestScene();
        var untold = new List<string>();
        foreach (var hero in GameData.Heroes)
        {
            string told = string.Join(' ', hero.Skills.Select(skill => SkillTexts.Describe(skill, default, 1)));
            foreach (var thing in GameData.Content.Assets.All<EntityPrototype>())
            {
                if (!thing.Name.StartsWith($"heroes/{hero.Folder}/", StringComparison.Ordinal) || thing.Find<ItemData>() is var item && item == null) continue;
                foreach (ref var effect in thing.Open(item->Active))
                    if (effect.Field == EffectData.STATS && effect.Stats.AttributeBonus.Field == AttributeBonus.MAXHEALTH
                        && FormattableString.Invariant($"+{effect.Stats.AttributeBonus.MaxHealth.Value.ToDouble() * 100:0.#}%") is var share
                        && !told.Contains(share))
                        untold.Add($"{thing.Name}: {share}");
            }
        }
        Assert.Empty(untold);
    }
}

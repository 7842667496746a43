/*
 * Tests which ability and skill-object data could be taken out without altering any simulated
 * scene. FindIneffective records a SkillScene per hero from the intact data, then takes the parts
 * from GetParts one by one: it removes a part, replays the scenes and restores the data. The
 * removals go through Change, Clear and DisableEmitter, which edit the prototypes of the shared
 * Content in place and store an undo action for each edit. So only one part may be missing at a
 * time, and nothing else may play with the same Content meanwhile.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Trials;

/// <summary>
/// Finds parts of abilities and skill objects that have no effect. The heroes play the same scene twice: with all data,
/// and with one part removed everywhere. If nothing changes, either the data or the rule for the part is useless.
/// </summary>
sealed unsafe class SkillParts(Content content)
{
    /// <summary>
    /// Holds the edits of the part that is currently removed; it must be empty again before the
    /// next removal.
    /// </summary>
    readonly List<Action> undoActions = [];

    /// <summary>Returns the parts that make no difference in any hero's scene.</summary>
    public static List<string> FindIneffective(Content content)
    {
        var parts = new SkillParts(content);
        // ToArray makes the scenes record their original checksums now. A lazy query would build
        // them after a removal and compare the changed data with itself.
        var scenes = content.Heroes.Select(hero => new SkillScene(content, hero)).ToArray();
        var ineffectiveParts = new List<string>();
        foreach (var (name, remove) in parts.GetParts())
        {
            remove();
            // One hero whose scene differs is enough, and Any stops there. A part that no
            // prototype uses changes nothing when removed, so it is listed too.
            if (!scenes.Any(scene => scene.IsDifferent())) ineffectiveParts.Add(name);
            parts.Restore();
        }
        return ineffectiveParts;
    }

    /// <summary>Returns all parts, each with an action that removes it from the data.</summary>
    IEnumerable<(string Name, Action Remove)> GetParts()
    {
        foreach (var (name, tag) in Members<AbilityData>())
            yield return ($"ability type {name}",
                () => Change(a => a.Data.Field == tag, (ref Ability a) => a.Data = default));
        foreach (var pattern in new[] { SpreadType.None, SpreadType.Omni, SpreadType.Spread })
            yield return ($"shots {pattern} of an ability", () => Change(a => a.SpreadType == pattern,
                (ref Ability a) => a.SpreadType = SpreadType.FirePouredOut));   // Abilities fire nothing with it.
        foreach (var (name, tag) in Members<BehaviorData>())
            yield return ($"behaviour {name}", () => Clear(item => item.BehaviorData, b => b.Field == tag));
        foreach (var pattern in (SpreadType[])
            [SpreadType.None, SpreadType.Omni, SpreadType.RocketBarrage, SpreadType.FirePouredOut])
            yield return ($"emitter {pattern}", () => DisableEmitter(pattern));
        foreach (var (name, tag) in Members<EffectData>())
            yield return ($"effect {name}", () => Clear(item => item.Active, e => e.Field == tag));
        foreach (var state in Enum.GetValues<PlayerState>())
            yield return ($"state {state}", () => Clear(item => item.Active, e => CausesState(e, state)));
        foreach (var type in Enum.GetValues<DamageType>())
            yield return ($"damage {type}", () => Clear(item => item.Active, e => DealsDamage(e, type)));
    }

    /// <summary>
    /// Pairs each member of a tagged type with its tag, counted from 1: the third member has tag 3.
    /// Tag 0 belongs to an empty value, which is why assigning default removes a part.
    /// </summary>
    static IEnumerable<(string Name, int Tag)> Members<T>() where T : unmanaged =>
        Shape.Of<T>().Members.Select((member, i) => (member.Name, i + 1));

    /// <summary>
    /// Airborne and Stunned have effect types of their own beside the general state effect. Both
    /// sources must count, or the state would survive its removal.
    /// </summary>
    static bool CausesState(EffectData effect, PlayerState state) =>
        effect.Field == EffectData.PLAYERSTATEEFFECT && effect.PlayerStateEffect.State == state
        || effect.Field == EffectData.AIRBORNE && state == PlayerState.Airborne
        || effect.Field == EffectData.STUNNED && state == PlayerState.Stunned;

    /// <summary>
    /// A value of zero counts as damage, so an effect whose amount comes only from AddPerLevel is
    /// included.
    /// </summary>
    static bool DealsDamage(EffectData effect, DamageType type) =>
        effect.Field == EffectData.STATS && effect.Stats.Type == StatsType.Health && effect.Stats.Value <= 0
            && effect.Stats.DamageType == type;

    delegate void Edit<T>(ref T part);

    void Change(Func<Ability, bool> condition, Edit<Ability> edit)
    {
        foreach (var prototype in content.Assets.All<EntityPrototype>())
        {
            var abilities = prototype.Find<Abilities>();
            if (abilities != null) Change(prototype, abilities->Abilitys, condition, edit);
        }
    }

    void Clear<T>(Func<ItemData, ListOf<T>> list, Func<T, bool> condition) where T : unmanaged
    {
        foreach (var prototype in content.Assets.All<EntityPrototype>())
        {
            var item = prototype.Find<ItemData>();
            if (item != null) Change(prototype, list(*item), condition, (ref T part) => part = default);
        }
    }

    void DisableEmitter(SpreadType pattern)
    {
        foreach (var prototype in content.Assets.All<EntityPrototype>())
        {
            var item = prototype.Find<ItemData>();
            // Field 0 means that there is no emitter, so multiEntity is read only after that test.
            if (item == null || item->entityCount.Field == 0 || item->entityCount.multiEntity.SpreadType != pattern)
                continue;
            var original = item->entityCount;
            undoActions.Add(() => item->entityCount = original);
            item->entityCount = default;
        }
    }

    /// <summary>
    /// Edits matching elements in place. The list is opened again for each access, also when
    /// undoing, so no reference to an element is kept.
    /// </summary>
    void Change<T>(EntityPrototype prototype, ListOf<T> list, Func<T, bool> condition, Edit<T> edit) where T : unmanaged
    {
        for (int i = 0; i < prototype.Open(list).Count; i++)
        {
            T original = prototype.Open(list)[i];
            if (!condition(original)) continue;
            // Lambdas share the loop variable, and the undo action runs after the loop; without
            // this copy it would use the index at which the loop ended.
            int index = i;
            undoActions.Add(() => prototype.Open(list)[index] = original);
            edit(ref prototype.Open(list)[i]);
        }
    }

    void Restore()
    {
        // Runs backwards, so that if an element was edited twice, its value from before the first
        // edit is written last.
        for (int i = undoActions.Count - 1; i >= 0; i--) undoActions[i]();
        undoActions.Clear();
    }
}

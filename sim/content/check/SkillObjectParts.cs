/*
 * Gives checks the parts of a prototype's ItemData as ordinary lists; a prototype without ItemData
 * gives an empty list, not null.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Copies the behaviours and effects of a skill object's prototype into lists for checks.</summary>
static unsafe class SkillObjectParts
{
    public static List<BehaviorData> Behaviors(this EntityPrototype prototype)
    {
        var item = prototype.Find<ItemData>();
        return item == null ? [] : Copy(prototype, item->BehaviorData);
    }

    public static List<EffectData> Effects(this EntityPrototype prototype)
    {
        var item = prototype.Find<ItemData>();
        return item == null ? [] : Copy(prototype, item->Active);
    }

    /// <summary>
    /// Each element is added by value, so replacing an element in the returned list doesn't change
    /// the prototype.
    /// </summary>
    static List<T> Copy<T>(EntityPrototype prototype, ListOf<T> list) where T : unmanaged
    {
        var copy = new List<T>();
        foreach (ref var part in prototype.Open(list)) copy.Add(part);
        return copy;
    }
}

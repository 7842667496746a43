using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Copies of the behaviours and effects of a skill object's prototype, for reading only.</summary>
static unsafe class SkillObjectParts
{
    public static List<BehaviorData> Behaviors(this EntityPrototype thing)
    {
        var item = thing.Find<ItemData>();
        return item == null ? [] : Copy(thing, item->BehaviorData);
    }

    public static List<EffectData> Effects(this EntityPrototype thing)
    {
        var item = thing.Find<ItemData>();
        return item == null ? [] : Copy(thing, item->Active);
    }

    static List<T> Copy<T>(EntityPrototype thing, ListOf<T> list) where T : unmanaged
    {
        var copy = new List<T>();
        foreach (ref var part in thing.Open(list)) copy.Add(part);
        return copy;
    }
}

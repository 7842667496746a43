namespace Velmora.Server;

static class Grains
{
    /// <summary>
    /// The grain type behind an interface. Cached, because Orleans would search the interface's attributes at each
    /// call.
    /// </summary>
    sealed record Kind(GrainType Grain, GrainInterfaceType Interface);

    static class GrainKindCache<T>
    {
        public static Kind? Cached { get; set; }
    }

    public static T Get<T>(this IGrainFactory grainFactory, string key) where T : IGrainWithStringKey
    {
        if (GrainKindCache<T>.Cached is { } kind)
            return (T)grainFactory.GetGrain(GrainId.Create(kind.Grain, key), kind.Interface);
        var grain = grainFactory.GetGrain<T>(key);
        GrainKindCache<T>.Cached = new(grain.GetGrainId().Type, ((GrainReference)(object)grain).InterfaceType);
        return grain;
    }
}

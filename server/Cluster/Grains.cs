namespace Velmora.Server;

static class Grains
{
    /// <summary>
    /// The grain type behind an interface. Cached, because Orleans would search the interface's attributes at each
    /// call.
    /// </summary>
    sealed record Kind(GrainType Grain, GrainInterfaceType Interface);

    static class Known<T>
    {
        public static Kind? Cached { get; set; }
    }

    public static T Get<T>(this IGrainFactory all, string key) where T : IGrainWithStringKey
    {
        if (Known<T>.Cached is { } kind) return (T)all.GetGrain(GrainId.Create(kind.Grain, key), kind.Interface);
        var first = all.GetGrain<T>(key);
        Known<T>.Cached = new(first.GetGrainId().Type, ((GrainReference)(object)first).InterfaceType);
        return first;
    }
}

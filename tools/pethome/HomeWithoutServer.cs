namespace Velmora.Tools;

/// <summary>A pet home without a server, in which time passes as fast as the simulation runs.</summary>
sealed class HomeWithoutServer : IPetHomeActions
{
    const int Day = 86400, VisitSeconds = 180, MaxDelay = 1500;

    readonly Random chance;
    readonly Row home = Row.Empty(PetInfo.Class);
    readonly Row[] rows;
    long now;

    HomeWithoutServer(int seed)
    {
        (chance, rows) = (new(seed), [Row.Empty(Account.Class), home]);
        Info.Initialize("");
    }

    public PetInfo Info => home.As<PetInfo>();

    /// <param name="hours">when the player visits on each day</param>
    public static PetLife Play(int seed, int days, float[] hours) =>
        new HomeWithoutServer(seed).Play(days, hours).GetAwaiter().GetResult();

    async Task<PetLife> Play(int days, float[] hours)
    {
        var life = new PetLife();
        var player = new PetPlayer(this, life);
        player.Count();
        for (int day = 1; day <= days; day++)
        {
            for (int i = 0; i < hours.Length; i++)
            {
                now = Math.Max(now, day * Day + (long)(hours[i] * 3600) + chance.Next(MaxDelay));
                await player.Visit(away: i + 1 < hours.Length ? hours[i + 1] - hours[i] : hours[0] + 24 - hours[i]);
                now += VisitSeconds;
                await player.LookIn(enters: false);
            }
            player.EndDay();
        }
        return (player.Diamonds, player.Goldfish, player.Silverfish) == (Info.diamond, Info.goldfish, Info.silverfish)
            ? life
            : throw new InvalidOperationException(
                $"balances {Info.diamond}, {Info.goldfish}, {Info.silverfish} instead of {player.Diamonds}, {player.Goldfish}, {player.Silverfish}");
    }

    public Task<T> Apply<T>(PlayerAction<T> action)
    {
        T result = action.Apply(new(DateTime.UnixEpoch.AddSeconds(now), chance, rows));
        return Task.FromResult(result);
    }
}

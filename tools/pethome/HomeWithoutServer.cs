/*
 * Runs a pet player's visits against rows in memory, on a clock that jumps from visit to visit.
 * Play drives a PetPlayer, whose actions come back through Apply and work on the shared rows,
 * random numbers and currentTime. In the end the balances that the player has kept must equal
 * those in the home's row.
 */
namespace Velmora.Tools;

/// <summary>A pet home without a server, in which time passes as fast as the simulation runs.</summary>
sealed class HomeWithoutServer : IPetHomeActions
{
    const int Day = 86400, VisitSeconds = 180, MaxDelay = 1500;

    readonly Random random;
    readonly Row home = Row.Empty(PetInfo.Class);
    readonly Row[] rows;
    long currentTime;

    HomeWithoutServer(int seed)
    {
        random = new(seed);
        rows = [Row.Empty(Account.Class), home];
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
        player.ReadBalances();
        for (int day = 1; day <= days; day++)
        {
            for (int i = 0; i < hours.Length; i++)
            {
                // On day 1, a visit at 12.5 starts at 86400 + 45000 = 131400 seconds plus a random
                // delay below 1500. Max keeps time from going back when visits lie close together.
                currentTime = Math.Max(currentTime, day * Day + (long)(hours[i] * 3600) + random.Next(MaxDelay));
                // After the last visit the next one is tomorrow's first: with hours 8 and 20, 32 -
                // 20 = 12 hours away.
                float nextHour = i + 1 < hours.Length ? hours[i + 1] : hours[0] + 24;
                await player.Visit(hoursAway: nextHour - hours[i]);
                currentTime += VisitSeconds;
                await player.UpdateHome(enters: false);
            }
            player.EndDay();
        }
        if (player.Diamonds != Info.diamond || player.Goldfish != Info.goldfish
            || player.Silverfish != Info.silverfish)
            throw new InvalidOperationException($"balances {Info.diamond}, {Info.goldfish}, {Info.silverfish} "
                + $"instead of {player.Diamonds}, {player.Goldfish}, {player.Silverfish}");
        return life;
    }

    public Task<T> Apply<T>(PlayerAction<T> action)
    {
        T result = action.Apply(new(DateTime.UnixEpoch.AddSeconds(currentTime), random, rows));
        return Task.FromResult(result);
    }
}

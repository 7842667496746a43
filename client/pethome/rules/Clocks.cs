namespace Velmora.Client.PetHome;

/// <summary>What time does: bowls empty and yield diamonds, toys lift the mood, and it sinks by itself.</summary>
public partial class Household
{
    const int Full = 100, Hour = 3600, HalfHour = 1800;

    /// <summary>How a mood changes in half an hour, by how it is: one of these.</summary>
    static readonly (int UpTo, int[] Steps)[] drifts =
        [(30, [-2, -1, 0, 1]), (60, [-2, -1, 1]), (100, [-2, -1, -1, 1]), (200, [-3, -2, -1]), (int.MaxValue, [-4, -3, -2])];

    public void FoodStep()
    {
        foreach (var cat in Cats)
        {
            if (Config.FindFoodConfig(cat.foodInfo.id) is not { } food) continue;
            FollowClock(cat.foodInfo);
            Info.diamond = Sum(Info.diamond, Passed(cat.foodInfo, food.duration, cat.foodInfo.count));
            int left = cat.food - Passed(cat.foodInfo, food.duration, Full);
            cat.food = Math.Max(left, 0);
            if (left < 0) cat.foodInfo = new();
            cat.foodInfo.updateTime = now();
        }
    }

    public void ToyStep()
    {
        foreach (var cat in Cats)
        {
            if (Config.FindToyConfig(cat.toyInfo.id) is not { } toy) continue;
            FollowClock(cat.toyInfo);
            cat.emotion = Sum(cat.emotion, Passed(cat.toyInfo, toy.duration, toy.value));
            cat.toyInfo.updateTime = now();
            if (now() > cat.toyInfo.time + toy.duration * Hour) cat.toyInfo = new();
        }
    }

    public void MoodStep()
    {
        long time = now();
        foreach (var cat in Cats)
        {
            // A mood that was never counted begins now, not in 1970.
            long steps = cat.emotionUpdateTime == 0 ? 0 : (time - cat.emotionUpdateTime) / HalfHour;
            if (steps < 0) continue;
            int[] drift = Array.Find(drifts, drift => cat.emotion <= drift.UpTo).Steps;
            // After so long a time she has reached the bottom whatever chance says.
            for (long i = Math.Min(steps, 100_000); i > 0; i--) cat.emotion += drift[chance.Next(drift.Length)];
            (cat.emotion, cat.emotionUpdateTime) = (Math.Max(cat.emotion, 0), time);
        }
    }

    /// <summary>Something comes in even parts over some hours: how many of them since it was counted last.</summary>
    int Passed(CatEventInfo since, int hours, int parts)
    {
        long from = Math.Max(since.time, since.updateTime), to = now();
        int passed = 0;
        for (int i = 1; i <= parts; i++)
            if (since.time + (int)((float)hours / parts * Hour * i) is var at && at > from && at < to) passed++;
        return passed;
    }

    /// <summary>The device's clock has been put back: what was begun goes on from where it was, and nothing comes twice.</summary>
    /// <param name="wait">how far ahead it may begin</param>
    void FollowClock(CatEventInfo begun, int wait = 0)
    {
        long ahead = Math.Max(begun.time - wait, begun.updateTime) - now();
        if (ahead <= 0) return;
        begun.time -= ahead;
        if (begun.updateTime > 0) begun.updateTime -= ahead;
    }
}

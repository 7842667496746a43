namespace Velmora.Rules;

// Changes over time: bowls empty and yield diamonds, toys improve the mood, and the mood drifts.
public partial class PetHomeRules
{
    const int Hour = 3600, HalfHour = 1800;

    /// <summary>
    /// If the player seems to have been away for more than this number of seconds, the old mood is stored. It is
    /// restored if the clock turns out to have been wrong.
    /// </summary>
    const int LongAbsence = 7 * 24 * Hour;

    /// <summary>
    /// How a mood can change in half an hour. The first entry whose <c>UpTo</c> isn't below the mood counts, and one of
    /// its steps is drawn.
    /// </summary>
    static readonly (int UpTo, int[] Steps)[] drifts =
    [
        (30, [-2, -1, 0, 1]),
        (60, [-2, -1, 1]),
        (100, [-2, -1, -1, 1]),
        (200, [-3, -2, -1]),
        (int.MaxValue, [-4, -3, -2])
    ];

    /// <summary>Updates food, toys and moods for the time that has passed since the last call.</summary>
    /// <param name="isEntering">
    /// whether the player has just arrived, which restarts the current half hour of mood drift
    /// </param>
    /// <returns>the diamonds that bowls have yielded</returns>
    public int AdvanceTime(bool isEntering)
    {
        int diamonds = UpdateFood();
        UpdateToys();
        UpdateMoods(isEntering);
        return diamonds;
    }

    int UpdateFood()
    {
        int oldDiamonds = Info.diamond;
        foreach (var cat in Info.Cats)
        {
            if (Config.FindFoodConfig(cat.foodInfo.id) is not { } food) continue;
            CorrectClockChange(cat.foodInfo);
            int diamonds = CountPassedParts(cat.foodInfo, food.duration, cat.foodInfo.count);
            Info.diamond = AddToBalance(Info.diamond, diamonds);
            int remainingFood = cat.food - CountPassedParts(cat.foodInfo, food.duration, FullBowl);
            cat.food = Math.Max(remainingFood, 0);
            if (remainingFood < 0) cat.foodInfo = new();
            cat.foodInfo.updateTime = currentTime;
        }
        return Info.diamond - oldDiamonds;
    }

    void UpdateToys()
    {
        foreach (var cat in Info.Cats)
        {
            if (Config.FindToyConfig(cat.toyInfo.id) is not { } toy) continue;
            CorrectClockChange(cat.toyInfo);
            cat.emotion = AddToBalance(cat.emotion, CountPassedParts(cat.toyInfo, toy.duration, toy.value));
            cat.toyInfo.updateTime = currentTime;
            if (currentTime > cat.toyInfo.time + toy.duration * Hour) cat.toyInfo = new();
        }
    }

    void UpdateMoods(bool isEntering)
    {
        foreach (var cat in Info.Cats)
        {
            // The clock was ahead during the last update. Restore the mood from before that update.
            if (cat.emotionUpdateTime - currentTime >= HalfHour)
            {
                bool isKnown = cat.beforeTime > 0 && cat.beforeTime <= currentTime;
                if (isKnown) cat.emotion = cat.emotionBefore;
                cat.emotionUpdateTime = isKnown ? cat.beforeTime : currentTime;
            }
            // If no time is stored, the mood changes from now on.
            long steps = cat.emotionUpdateTime == 0 ? 0 : (currentTime - cat.emotionUpdateTime) / HalfHour;
            if (steps == 0 && !isEntering) continue;
            if (steps * HalfHour > LongAbsence)
            {
                cat.emotionBefore = cat.emotion;
                cat.beforeTime = cat.emotionUpdateTime;
            }
            int[] drift = Array.Find(drifts, entry => cat.emotion <= entry.UpTo).Steps;
            // 100,000 steps are enough for every mood to reach 0.
            for (long i = Math.Min(steps, 100_000); i > 0; i--) cat.emotion += drift[context.Random.Next(drift.Length)];
            (cat.emotion, cat.emotionUpdateTime) = (Math.Max(cat.emotion, 0), currentTime);
        }
    }

    /// <summary>
    /// Divides an activity into equal parts, and returns how many of them have ended since the last update.
    /// </summary>
    int CountPassedParts(CatEventInfo activity, int hours, int parts)
    {
        long lastUpdate = Math.Max(activity.time, activity.updateTime);
        int passedParts = 0;
        for (int i = 1; i <= parts; i++)
        {
            long end = activity.time + (int)((float)hours / parts * Hour * i);
            if (end >= lastUpdate && end < currentTime) passedParts++;
        }
        return passedParts;
    }

    /// <summary>
    /// Moves an activity back if the clock was set back, which can happen if the server runs on the player's device.
    /// The activity then continues where it was, and the player gets nothing twice.
    /// </summary>
    /// <param name="maxSecondsAhead">how far ahead the activity may begin, in seconds</param>
    void CorrectClockChange(CatEventInfo activity, int maxSecondsAhead = 0)
    {
        long secondsAhead = Math.Max(activity.time - maxSecondsAhead, activity.updateTime) - currentTime;
        if (secondsAhead <= 0) return;
        activity.time -= secondsAhead;
        if (activity.updateTime > 0) activity.updateTime -= secondsAhead;
    }
}

namespace Velmora.Rules;

/// <summary>How far others can rely on a player.</summary>
public sealed class Credit : IRow
{
    public static string Class => "CreditScoreForm";

    public string userName = "";

    /// <summary>What he has, and all that he has ever lost.</summary>
    public int creditScore = FairPlay.FullCredit, deducted;

    /// <summary>From when on quiet hours bring some back, though not all of it. By world time.</summary>
    public DateTime quietSince;

    public const int MostForgiven = 90, HoursOfPoint = 2;

    /// <summary>What he has by now.</summary>
    public int At(DateTime now) =>
        quietSince == default || creditScore >= MostForgiven
            ? creditScore : Math.Min(creditScore + Math.Max((int)(now - quietSince).TotalHours / HoursOfPoint, 0), MostForgiven);

    /// <summary>He gains some, or loses it.</summary>
    /// <param name="by">0: only what time has given back is written down</param>
    public void Change(int by, DateTime now)
    {
        int had = At(now), back = had - creditScore;
        creditScore = Math.Clamp(had + by, 0, FairPlay.FullCredit);
        // Whoever's clock was ahead waits no longer than others.
        quietSince = creditScore >= MostForgiven ? default : quietSince == default || quietSince > now ? now : quietSince.AddHours(back * HoursOfPoint);
    }
}

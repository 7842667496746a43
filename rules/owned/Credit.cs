namespace Velmora.Rules;

/// <summary>A player's credit: how reliable they are in matches.</summary>
public sealed class Credit : IRow
{
    public static string Class => "CreditScoreForm";

    public string userName = "";

    /// <summary>The credit, and the total credit that the player has lost since the beginning.</summary>
    public int creditScore = FairPlay.FullCredit, deducted;

    /// <summary>
    /// The time (UTC) from which waiting restores credit: one point every <see cref="HoursPerPoint"/> hours, up to
    /// <see cref="MaxRestoredCredit"/>. Not set if the credit is that high.
    /// </summary>
    public DateTime quietSince;

    public const int MaxRestoredCredit = 90, HoursPerPoint = 2;

    /// <summary>Returns the credit including what time has restored.</summary>
    public int ScoreAt(DateTime time)
    {
        if (quietSince == default || creditScore >= MaxRestoredCredit) return creditScore;
        int restoredPoints = Math.Max((int)(time - quietSince).TotalHours / HoursPerPoint, 0);
        return Math.Min(creditScore + restoredPoints, MaxRestoredCredit);
    }

    /// <summary>Adds credit, or takes it away.</summary>
    /// <param name="points">0 only saves what time has restored</param>
    public void AddPoints(int points, DateTime currentTime)
    {
        int currentScore = ScoreAt(currentTime);
        int restoredPoints = currentScore - creditScore;
        creditScore = Math.Clamp(currentScore + points, 0, FairPlay.FullCredit);
        // A time in the future comes from a wrong clock. It is replaced, so that the player doesn't wait longer than
        // others.
        bool isInvalid = quietSince == default || quietSince > currentTime;
        if (creditScore >= MaxRestoredCredit) quietSince = default;
        else if (isInvalid) quietSince = currentTime;
        else quietSince = quietSince.AddHours(restoredPoints * HoursPerPoint);
    }
}

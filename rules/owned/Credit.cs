namespace Velmora.Rules;

/// <summary>How far others can rely on a player.</summary>
public sealed class Credit : IRow
{
    public static string Class => "CreditScoreForm";

    public string userName = "";

    /// <summary>What he has, and all that he has ever lost.</summary>
    public int creditScore = FairPlay.FullCredit, deducted;
}

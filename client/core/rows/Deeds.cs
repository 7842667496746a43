namespace Velmora.Client.Core;

/// <summary>What the player does with what he owns. The server decides; what he has then stands here and in <see cref="UserManager"/>.</summary>
public partial class TapDataStorage
{
    /// <summary>
    /// <code>
    /// var (payment, gift) = await TapDataStorage.Instance.Do(new ClaimDay(3));
    /// if (payment == Payment.Done) Show(RewardInfo.Of(gift!));
    /// </code>
    /// </summary>
    /// <returns>what came of it; nothing unless it is done</returns>
    public Task<(Payment Payment, T? Got)> Do<T>(Deed<T> deed) => Do(deed, deed.Rows);

    /// <param name="classes">of his rows that may change, beside the account</param>
    public async Task<(Payment Payment, T? Got)> Do<T>(IChange<Done<T>> deed, params string[] classes)
    {
        if (!IsSignedIn) return (Payment.Failed, default);
        classes = [Account.Class, .. classes];
        try
        {
            var done = await Together(classes, () => Cloud.Connection.Ask(deed), static done => done.Rows);
            return (Payment.Done, done.Got);
        }
        catch (CloudException refusal)
        {
            Engine.Log.Warning($"{deed} is refused: {refusal.Message}");
            // He may have done it elsewhere, or it has another price by now, so his device looks anew.
            if (refusal.Code != Refused.NoAnswer)
                await Cloud.OrNone(() =>
                    Task.WhenAll(all.Where(rows => rows.Class == Prices.Class || classes.Contains(rows.Class))
                        .Select(static rows => rows.InLine(() => rows.Read(isFresh: true)))));
            return (Outcome(refusal), default);
        }
        catch (OperationCanceledException) { return (Payment.Failed, default); }          // the connection has been given up: the game ends
    }

    /// <summary>
    /// What a deed would cost and bring now, for buttons and prices. It asks nobody and changes nothing. What chance decides isn't
    /// known before.
    /// </summary>
    public (Payment Payment, T? Got) Try<T>(Deed<T> deed)
    {
        var rows = new List<Row>();
        foreach (string name in (string[])[Account.Class, Prices.Class, .. deed.Rows])
        {
            var held = all.First(rows => rows.Class == name);
            if (held.Mine == null && (held.IsGlobal || held.HasFailed || name == Account.Class)) return (Payment.Failed, default);
            rows.Add(held.Mine?.Copy() ?? Row.Empty(name));
        }
        try { return (Payment.Done, deed.Do(new(DateTimeUtil.GetWorldTime(), new Random(0), rows))); }
        catch (CloudException refusal) { return (Outcome(refusal), default); }
    }

    static Payment Outcome(CloudException refusal) => refusal.Code switch
    {
        Refused.NoAnswer => Payment.Failed, Refused.Outdated => Payment.Outdated, Refused.TooLittle => Payment.TooLittle,
        Refused.Already => Payment.Already, Refused.Changed => Payment.Changed, _ => Payment.Refused
    };
}

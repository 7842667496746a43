namespace Velmora.Client.Core;

/// <summary>What the player does with what he owns. The server decides; what he has then stands here and in <see cref="UserManager"/>.</summary>
public partial class TapDataStorage
{
    /// <summary>
    /// <code>
    /// var (outcome, gift) = await TapDataStorage.Instance.Do(new ClaimDay(3));
    /// if (outcome == Outcome.Done) Show(RewardInfo.Of(gift!));
    /// </code>
    /// </summary>
    /// <returns>what came of it; nothing unless it is done</returns>
    public Task<(Outcome Outcome, T? Got)> Do<T>(Deed<T> deed) => Do(deed, deed.Classes);

    /// <param name="classes">of his rows that may change, beside the account</param>
    public async Task<(Outcome Outcome, T? Got)> Do<T>(IChange<Done<T>> deed, params string[] classes)
    {
        if (!IsSignedIn) return (Outcome.Failed, default);
        classes = [Account.Class, .. classes];
        try
        {
            var done = await Together(classes, () => Cloud.Connection.Ask(deed), static done => done.Rows);
            return (Outcome.Done, done.Got);
        }
        catch (CloudException refusal)
        {
            Engine.Log.Warning($"{deed} is refused: {refusal.Message}");
            // He may have done it elsewhere, or it has another price by now, so his device looks anew.
            if (refusal.Code != Refused.NoAnswer)
                await Cloud.OrNone(() =>
                    Task.WhenAll(all.Where(rows => rows.Class == Prices.Class || classes.Contains(rows.Class))
                        .Select(static rows => rows.InLine(() => rows.Read(isFresh: true)))));
            return (Of(refusal), default);
        }
        catch (OperationCanceledException) { return (Outcome.Failed, default); }          // the connection has been given up: the game ends
    }

    /// <summary>
    /// What a deed would cost and bring now, for buttons and prices. It asks nobody and changes nothing. What chance decides isn't
    /// known before.
    /// </summary>
    public (Outcome Outcome, T? Got) Try<T>(Deed<T> deed)
    {
        var rows = new List<Row>();
        foreach (string name in (string[])[Account.Class, Prices.Class, .. deed.Classes])
        {
            var held = all.First(rows => rows.Class == name);
            if (held.Mine == null && (held.IsGlobal || held.HasFailed || name == Account.Class)) return (Outcome.Failed, default);
            rows.Add(held.Mine?.Copy() ?? Row.Empty(name));
        }
        try { return (Outcome.Done, deed.Do(new(DateTimeUtil.GetWorldTime(), new Random(0), rows))); }
        catch (CloudException refusal) { return (Of(refusal), default); }
    }

    static Outcome Of(CloudException refusal) => refusal.Code switch
    {
        Refused.NoAnswer => Outcome.Failed, Refused.Outdated => Outcome.Outdated, Refused.TooLittle => Outcome.TooLittle,
        Refused.Already => Outcome.Already, Refused.Changed => Outcome.Changed, _ => Outcome.Refused
    };

    /// <summary>Each class has its turn, and what its row is then is kept.</summary>
    async Task<T> Together<T>(string[] classes, Func<Task<T>> save, Func<T, RowData?[]?> rowsOf)
    {
        var (who, held) = (Player.ObjectId, all.Where(rows => !rows.IsGlobal && classes.Contains(rows.Class)).ToArray());
        foreach (var rows in held)
        {
            var inner = save;
            save = () => rows.InLine(inner);
        }
        var answer = await save();
        if (who == Player.ObjectId)
            foreach (var row in rowsOf(answer) ?? [])
                if (row != null) held.FirstOrDefault(rows => rows.Class == row.Class)?.Hold(who, new(row));
        return answer;
    }
}

namespace Velmora.Client.Core;

/// <summary>What became of a deed, or of what else the player pays for.</summary>
public enum Payment
{
    Done,

    /// <summary>There was no answer, or nobody to ask.</summary>
    Failed,

    Refused, Outdated, TooLittle,

    /// <summary>It isn't as he saw it any more, as when it has another price. Nothing was paid, and his game knows what holds now.</summary>
    Changed,

    /// <summary>The player had it before, perhaps from another device. Nothing was paid.</summary>
    Already
}

/// <summary>How answers to changes are kept.</summary>
public partial class TapDataStorage
{
    static readonly TimeSpan pause = TimeSpan.FromSeconds(2);

    Task earning = Task.CompletedTask;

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

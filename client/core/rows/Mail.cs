namespace Velmora.Client.Core;

/// <summary>The player's mails.</summary>
public partial class TapDataStorage
{
    public const int NewMail = 0, OpenedMail = 1, DeletedMail = -2;
    const int MaxMailsPerRequest = 30;

    /// <summary>Returns the player's mails, newest first. The server limits their number.</summary>
    public Task<List<Row>?> GetMail(bool isNewMail)
    {
        var query = new RowQuery(PlayerMail.Class).Where("userId", CurrentUser.ObjectId)
            .OrderBy(RowQuery.CreatedAt, descending: true);
        return If(() => Find(isNewMail ? query.Where(nameof(PlayerMail.type), NewMail)
            : query.AtLeast(nameof(PlayerMail.type), NewMail)));
    }

    public async Task SetMailType(int type, params string[] mails)
    {
        foreach (string[] batch in mails.Chunk(MaxMailsPerRequest))
        {
            var changes = batch.Select(mail =>
                new RowChange(PlayerMail.Class, mail) { Set = new Fields { [nameof(PlayerMail.type)] = type } });
            await Cloud.Connection.Request(new SaveRows([.. changes]));
        }
    }
}

namespace Velmora.Client.Core;

/// <summary>Mails.</summary>
public partial class TapDataStorage
{
    public const int NewMail = 0, OpenedMail = 1, DeletedMail = -2;

    /// <summary>Of very many the newest.</summary>
    public Task<List<Row>?> GetMail(bool isNewMail)
    {
        var own = new Search("MailForm").Where("userId", Player.ObjectId).By(Search.CreatedAt, descending: true);
        return If(() => Find(isNewMail ? own.Where("type", NewMail) : own.AtLeast("type", NewMail)));
    }

    public Task SetMailType(string objectId, int type) => IsSignedIn && objectId.Length > 0
        ? Cloud.Alone(() => Cloud.Connection.Ask(new SaveRows(new Change("MailForm", objectId) { Set = new Fields { ["type"] = type } }))) : Task.CompletedTask;
}

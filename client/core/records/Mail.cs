/*
 * Lists the signed-in player's mails, newest first, and changes the type of a single one.
 */
namespace Velmora.Client.Core;

/// <summary>Mails.</summary>
public partial class TapDataStorage
{
    public const int NewMail = 0, OpenedMail = 1, DeletedMail = -2;

    /// <summary>Of very many the newest.</summary>
    public Task<List<Row>?> GetMail(bool isNewMail)
    {
        var own = new Search(PlayerMail.Class).Where("userId", Player.ObjectId).By(Search.CreatedAt, descending: true);
        // Without isNewMail the type must be at least 0, which takes in new (0) and opened (1)
        // mails and leaves out deleted ones (-2).
        return If(() => Find(isNewMail ? own.Where(nameof(PlayerMail.type), NewMail) : own.AtLeast(nameof(PlayerMail.type), NewMail)));
    }

    public Task SetMailType(string objectId, int type)
    {
        var change = new Change(PlayerMail.Class, objectId) { Set = new Fields { [nameof(PlayerMail.type)] = type } };
        return IsSignedIn && objectId.Length > 0 ? Cloud.Alone(() => Cloud.Connection.Ask(new SaveRows(change))) : Task.CompletedTask;
    }
}

namespace Velmora.Client.Core;

/// <summary>The player's mails.</summary>
public partial class TapDataStorage
{
    /// <summary>Returns the player's mails, newest first.</summary>
    /// <param name="isNewMail">whether to return only unread mails</param>
    public Task<List<Row>?> GetMail(bool isNewMail) =>
        TryRequestIfSignedIn(() => ListAll(last => new ListMail(isNewMail, last)));

    /// <param name="type"><see cref="PlayerMail.Opened"/> or <see cref="PlayerMail.Deleted"/></param>
    public async Task SetMailType(int type, params string[] mails)
    {
        foreach (string[] batch in mails.Chunk(Online.SetMailType.MaxMails))
            await Cloud.Connection.Request(new SetMailType(type, batch));
    }
}

namespace Velmora.Client.Core;

/// <summary>The player's mails.</summary>
public partial class TapDataStorage
{
    const int MaxMailsPerRequest = 30;

    /// <summary>Returns the player's mails, newest first.</summary>
    public Task<List<Row>?> GetMail(bool isNewMail) => If(() => ListAll(last => new ListMail(isNewMail, last)));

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

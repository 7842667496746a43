namespace Velmora.Client.Core;

/// <summary>Mails.</summary>
public partial class TapDataStorage
{
    public const int NewMail = 0, OpenedMail = 1, DeletedMail = -2;

    public Task<List<Row>?> GetMail(bool isNewMail)
    {
        var own = new Search("MailForm").Where("userId", Player.ObjectId);
        return If(() => Find(isNewMail ? own.Where("type", NewMail) : own.AtLeast("type", NewMail)));
    }

    public Task SetMailReceivedReward(string objectId) => Write("MailForm", objectId, new() { ["isReceive"] = true });
    public Task SetMailType(string objectId, int type) => Write("MailForm", objectId, new() { ["type"] = type });

    /// <param name="rewardType">0 none, 1 coins, 2 a hero by name, 3 a skin as "HERO_1"</param>
    /// <returns>whether it was saved</returns>
    public async Task<bool> AddRewardMail(string title, string content, int rewardType, string rewardContent) => await If(() => Add(new("MailForm")
    {
        First = new Fields { ["title"] = title, ["content"] = content, ["rewardType"] = rewardType, ["rewardContent"] = rewardContent, ["userId"] = Player.ObjectId }
    })) != null;
}

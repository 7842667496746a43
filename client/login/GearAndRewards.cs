using Velmora.Client.Rewards;

namespace Velmora.Client;

/// <summary>What the player owns besides his account: gear, the pet home, and rewards that wait for him.</summary>
public sealed partial class LoginManager
{
    const int GearPages = 3, GearPlaces = 9, WithdrawnGear = 1000;

    /// <summary>Gear with a piece that has been withdrawn from the game starts anew.</summary>
    static async Task InitInherit()
    {
        var row = await Insist("InheritForm", Store.GetInheritData);
        var pages = Enumerable.Range(1, GearPages).Select(page => new InheritPage { name = MenuManager.Localization("传承页") + page, ids = [.. new int[GearPlaces]] });
        if (row == null)
        {
            (Player.inheritPageInfos, Player.inheritInfos) = ([.. pages], []);
            await Store.InitInheritData(Player.inheritPageInfos, Player.inheritInfos);
            return;
        }
        (Player.keyCount, Player.chestIndex, Player.openChestCount) = (row.Int("keyCount"), row.Int("chestIndex"), row.Int("openChestCount"));
        (Player.inheritInfos, Player.inheritPageInfos) = (row.As<List<InheritInfo>>("infos") ?? [], row.As<List<InheritPage>>("inheritPageInfos") ?? []);
        if (!Player.inheritInfos.Exists(piece => piece.id == WithdrawnGear)) return;
        (Player.inheritPageInfos, Player.inheritInfos) = ([.. pages], []);
        await Store.UpdateInheritData(Player.inheritPageInfos, Player.inheritInfos);
    }

    static async Task InitBattlePass() => await BattlePassManager.Instance.Init(await Insist("BattlePassForm", Store.GetBattlePassData));

    /// <summary>The newer copy counts, the device's or the cloud's.</summary>
    async Task InitPetInfo()
    {
        var (row, kept) = (await Insist("PetForm", Store.GetPetData), PetInfo.OnDevice(preferences));
        if (row != null && (kept == null || kept.version < row.Int("version")))
        {
            Player.petInfo = PetInfo.Of(row);
            Player.petInfo.Remember(kept?.meowFriendCircles ?? []);
        }
        else
        {
            Player.petInfo = kept ?? PetInfo.NewHome;
            if (row == null || row.Int("version") < kept!.version) await Store.UpdatePetData();
        }
    }

    /// <summary>
    /// Everybody's rewards come as mails, each once. A player's own is marked first: if its mail then fails it is lost, but
    /// never doubled.
    /// </summary>
    static async Task InitReward(Row? record)
    {
        if (record == null) return;
        string received = record.Text("receivedRewardIds");
        foreach (var reward in await Store.GetRewardsEveryoneForm() ?? [])
            if (!received.Split('&').Contains(reward.Id) && await Mail(reward)) received += "&" + reward.Id;
        await Store.SetReceivedRewardIds(received);
        foreach (var reward in await Store.GetRewardsPersonalForm() ?? [])
            if (await Store.ReceiveRewardsPersonal(reward.Id)) await Mail(reward);
    }

    static Task<bool> Mail(Row reward) =>
        Store.AddRewardMail(reward.Text("title"), reward.Text("describe"), reward.Int("rewardType"), reward.Text("rewardContent"));
}

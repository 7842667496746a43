/*
 * Copies records shared by all players from the store into fields of Player, which the rest of the
 * client reads. The methods don't call one another, but the chat and tester checks compare against
 * Player.ObjectId, so the player's ID must be set before they run. Where a null result is checked,
 * the fields keep their earlier values or, for quick matches, a local file is read.
 */
using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client;

/// <summary>What is the same for everybody: ranks, prices, who tests, who keeps order.</summary>
public sealed partial class LoginManager
{
    static async Task InitChatManage()
    {
        var managers = await Store.GetChatManage();
        // Without this record the ban isn't requested either, so both fields stay as they were.
        if (managers == null) return;
        Player.isChatAdministrators = Lists(managers, "administrators");
        // The current time stands for no ban; it replaces an earlier end time if the store has no
        // row or no endTime.
        Player.endChatBannedTime = DateTimeUtil.GetBeiJingTime();
        if ((await Store.GetChatBanned(Player.ObjectId))?.Time("endTime") is { } end) Player.endChatBannedTime = end;
    }

    static async Task InitQualifyingData() => Player.qualifyingConfigData = [.. await Store.GetQualifyingConfigData()];

    /// <summary>A file on the device serves while the server has no prices.</summary>
    static async Task InitQuickMatchConfig() =>
        Player.quickMatchConfig = await Store.GetHeroPriceList() is { } prices ? prices.As<QuickMatchConfig>("quickMatchConfig")
            : JsonSerializer.Deserialize<QuickMatchConfig>(await File.ReadAllTextAsync(HomePath.Of("Velmora", "ConfigFile", "QuickMatchConfig.json")), CloudJson.Options);

    static async Task InitPrices()
    {
        if (await Store.GetHeroPriceList() is not { } row) return;
        // Falls back field by field, so a row with only heroPrice changes that table and keeps the
        // others.
        Player.herosPrice = row.As<Dictionary<string, int>>("heroPrice") ?? Player.herosPrice;
        Player.heroVoucher = row.As<Dictionary<string, int>>("heroVoucher") ?? Player.heroVoucher;
        Player.limitedHeroExemption = row.As<Dictionary<string, int>>("limitedHeroExemption") ?? Player.limitedHeroExemption;
        Player.skinInfos = row.As<List<Skin>>("skins") ?? Player.skinInfos;
        Player.discounts = row.As<List<Discount>>("discounts") ?? Player.discounts;
        Player.roomHeroExemption = row.Flag("roomHeroExemption", Player.roomHeroExemption);
    }

    static async Task InitFriendInfo()
    {
        if (await Store.GetTestUsers() is not { } testers) return;
        Player.isForceStartMatch = Lists(testers, "testUsers");
        // Returns after isForceStartMatch is set; anchors and isAnchor change only together.
        if (testers.As<List<string>>("anchors") is not { } anchors) return;
        (Player.anchors, Player.isAnchor) = (anchors, anchors.Contains(Player.ObjectId));
    }

    /// <summary>
    /// A null list counts as not listed, so the result is false.
    /// </summary>
    static bool Lists(Row row, string field) => row.As<List<string>>(field)?.Contains(Player.ObjectId) == true;
}

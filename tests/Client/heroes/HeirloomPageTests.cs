/*
 * Checks the heirloom page from the player's tap to the row on the server: upgrades, the purchase
 * and naming of heirloom sets, and the attributes that a match gets from them. Tests that need an
 * account start a device with TestDevice.Play or PaymentTester.Run, and most of them let Open
 * store heirlooms and balances before the page is shown. They then tap, wait for the player's data
 * in memory to change, and often compare it with GetStoredData, which asks the server. The tests
 * of the upgrade plan and of the match set the player's data in memory instead, without a device.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Shop;
using Velmora.Client.Tests.Core;
using Velmora.Client.Tests.Shop;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Heroes;

[Trait("Needs", "server")]
public sealed class HeirloomPageTests
{
    /// <summary>
    /// The hundreds of an id give its slot in a set, so these three share the first slot, and a set
    /// can wear just one of them.
    /// </summary>
    const int Harbour = 101, Clocktower = 102, MilkyWay = 103;

    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>
    /// Opens the heirloom page for a player who has tickets and vouchers, and who wears these heirlooms.
    /// </summary>
    static async Task<InheritView> Open(TestDevice device, int tickets,
        params (int Id, int Level, int Debris)[] heirlooms)
    {
        await device.GivePlayer<HeirloomInventory>(inventory =>
        {
            inventory.infos = [.. heirlooms.Select(heirloom =>
                new InheritInfo { id = heirloom.Id, level = heirloom.Level, debris = heirloom.Debris })];
            // Integer division turns the id into a slot: 101 / 100 - 1 = 0, and 201 / 100 - 1 = 1.
            // Of two heirlooms with the same hundreds, the later one takes the slot. An id below
            // 100 would give -1 and throw.
            foreach (var heirloom in heirlooms) inventory.inheritPageInfos[0].ids[heirloom.Id / 100 - 1] = heirloom.Id;
        });
        // The 80 vouchers are the same for each caller, and the expected balances below count from
        // them.
        await device.GivePlayer((Account account) => (account.cash, account.voucher) = (tickets, 80));
        var page = Panel.GetOrCreate<InheritView>(device.Screen.Scene);
        page.Open();
        device.Screen.Run(.5f, .05f);
        return page;
    }

    /// <summary>
    /// Runs 0.3 seconds of the screen after the tap, so that a window it opens is there for the
    /// next one. Tests call device.Tap directly where the next action should follow at once.
    /// </summary>
    static void Tap(TestDevice device, string id)
    {
        device.Tap(id);
        device.Screen.Run(.3f, .05f);
    }

    /// <summary>Returns the player's balances and heirlooms on the server, and the number of heirloom sets.</summary>
    static async Task<(int Cash, int Voucher, string Levels, int Sets)> GetStoredData()
    {
        // Changes that are still on their way would be missing from the rows read below.
        await Store.WaitForWrites();
        // The inventory is requested from the server rather than taken from Player, so that a
        // change that exists only in memory is noticed. Single throws unless the player has
        // exactly one such row.
        var rows = await Cloud.Connection.Request(new GetPlayersRows(HeirloomInventory.Class, Player.ObjectId));
        var account = (await Store.GetUserData())!.As<Account>();
        var inventory = new Row(rows.Single()).As<HeirloomInventory>();
        // Each heirloom becomes level+parts, separated by spaces: level 3 with no parts left is
        // "3+0". A player without heirlooms gets an empty string.
        string levels = string.Join(' ', inventory.infos.Select(heirloom => $"{heirloom.level}+{heirloom.debris}"));
        return (account.cash, account.voucher, levels, inventory.inheritPageInfos.Count);
    }

    /// <summary>
    /// With 15 parts, level 1 rises to 3. With 4 parts it stays at 1, and level 9 stays at 9
    /// despite 500 parts; the plan is empty then, but still names a price, such as 40 tickets or 4
    /// vouchers.
    /// </summary>
    [Theory]
    [InlineData(Harbour, 1, 15, 100, 10, 3)]
    [InlineData(Clocktower, 1, 15, 200, 20, 3)]
    [InlineData(MilkyWay, 1, 15, 400, 40, 3)]
    [InlineData(Harbour, 1, 4, 40, 4, 1)]
    [InlineData(Harbour, 9, 500, 1000, 100, 9)]
    public void Upgrade_of_an_heirloom_set_goes_as_far_as_its_parts_allow(int heirloomId, int level, int parts,
        int ticketPrice, int voucherPrice, int upgradedLevel)
    {
        Player.Heirlooms.infos = [new() { id = heirloomId, level = level, debris = parts }];
        // The set holds the same heirloom twice, an empty slot, and an id that the player doesn't
        // own. The expected prices are those of a single heirloom, so none of these may add to
        // them.
        var plan = UpgradePlan.CreateForSet([heirloomId, 0, heirloomId, 7]);
        Assert.Equal((ticketPrice, voucherPrice), (plan.Cash, plan.Vouchers));
        Assert.Equal((level, upgradedLevel), (plan.Level, plan.UpgradedLevel));
        Assert.Equal(upgradedLevel == level, plan.IsEmpty);
    }

    /// <summary>
    /// The first button decides the currency: 250 - 100 = 150 tickets, or 80 - 10 = 70 vouchers. A
    /// second press must take nothing more, be it on the other button or on the same one.
    /// </summary>
    [Theory]
    [InlineData("cashBtn", "voucherBtn", false, 150, 80)]
    [InlineData("voucherBtn", "cashBtn", false, 250, 70)]
    [InlineData("cashBtn", "cashBtn", true, 150, 80)]
    [InlineData("voucherBtn", "voucherBtn", true, 250, 70)]
    public void Heirloom_upgrade_is_paid_once_despite_repeated_presses_and_lost_responses(string firstButton,
        string secondButton, bool isNetworkBad, int remainingTickets, int remainingVouchers) =>
        TestDevice.Play(async device =>
    {
        await Open(device, 250, (Harbour, 1, 15));
        Tap(device, "oneClickUpgradeBtn");
        // No frames are run here between the two presses, so that the second one comes while the
        // first payment is still under way.
        device.Tap(firstButton);
        device.Tap(secondButton);
        // The player changes the set before the response arrives. That mustn't affect the levels.
        _ = Store.UpdateInheritPage(0);
        await device.Until(() => Player.Heirlooms.infos[0].level > 1);
        Assert.Equal((remainingTickets, remainingVouchers, "3+0", 3), await GetStoredData());
        // The client's own balances have to agree with the server's, without a new sign-in.
        Assert.Equal((remainingTickets, remainingVouchers), (Player.Cash, Player.Voucher));
        Assert.Equal(3, Player.Heirlooms.infos[0].level);
    }, isNetworkBad);

    [Fact]
    public void Player_without_enough_vouchers_buys_some_and_gets_the_heirloom_upgrade() =>
        PaymentTester.Run(IapMode.easy, SimulatorBehaviour.Prompt, async tester =>
    {
        await Open(tester.Device, 0, (MilkyWay, 4, 440));
        Tap(tester.Device, "oneClickUpgradeBtn");
        Tap(tester.Device, "voucherBtn");
        Tap(tester.Device, "moneyBtn");
        // The voucher button isn't tapped again: the upgrade has to go on by itself once the
        // vouchers are bought.
        await tester.Device.Until(() => Player.Heirlooms.infos[0].level == 9);
        // The purchase adds 845 vouchers to the 80, and the upgrade from level 4 to 9 takes 800 of
        // them and all 440 parts, which leaves 125.
        Assert.Equal((0, 80 + 845 - 800, "9+0", 3), await GetStoredData());
    });

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Fourth_heirloom_set_is_free_and_the_fifth_costs_a_hundred_tickets(bool isNetworkBad) =>
        TestDevice.Play(async device =>
    {
        var page = await Open(device, 150);
        Tap(device, "page");
        var list = (ScrollList)page.Widgets.Find("itemParent2");
        // The price depends on how many sets there are, not on the row: row 5 is unlocked first
        // and is free, then row 4 takes 100 of the 150 tickets.
        foreach (var (remainingTickets, row) in ((int, int)[])[(150, 5), (50, 4)])
        {
            int oldSetCount = Player.Heirlooms.inheritPageInfos.Count;
            // The rows use the same widget names, so the button is looked up within its row.
            device.Screen.App.Stage.Tap(list.Children[row].Find("unlockBtn"));
            device.Screen.Run(.3f, .05f);
            device.Tap("confirmLabel");
            await device.Until(() => Player.Heirlooms.inheritPageInfos.Count > oldSetCount);
            device.Screen.Run(.3f, .05f);
            // The new set is numbered by the count of sets, so the tapped row 5 shows number 4
            // after the first purchase.
            Assert.Equal("传承页" + (oldSetCount + 1), list.Children[row].Find<Widget>("nameTxt").Text);
            Assert.Equal(remainingTickets, Player.Cash);
        }
        // Tries to buy a sixth set with the 50 tickets left. Both the balance and the five sets
        // must stay as they are.
        device.Screen.App.Stage.Tap(list.Children[3].Find("unlockBtn"));
        device.Screen.Run(.3f, .05f);
        device.Tap("confirmLabel");
        Assert.Equal((50, 80, "", 5), await GetStoredData());
    }, isNetworkBad);

    [Fact]
    public void Name_of_an_heirloom_set_is_cut_to_forty_characters() => TestDevice.Play(async device =>
    {
        var page = await Open(device, 0, (Harbour, 1, 0));
        Tap(device, "page");
        var list = (ScrollList)page.Widgets.Find("itemParent2");
        device.Screen.App.Stage.Tap(list.Children[0].Find("changeNameBtn"));
        Assert.Equal("传承页名称", device.Screen.App.Stage.Root.Find<Widget>("nameTitle").Text);
        // Each of these characters takes three bytes in UTF-8, so the result shows that the limit
        // counts characters: 40 of them are 120 bytes.
        device.Type("nameInput", new string('喵', 60));
        device.Tap("nameConfirm");
        await Store.WaitForWrites();
        Assert.Equal(new string('喵', 40), Player.Heirlooms.inheritPageInfos[0].name);
    });

    /// <summary>The response takes long, and the player changes other sets before it arrives.</summary>
    [Fact]
    public void Heirloom_set_is_not_lost_during_its_payment_and_the_next_set_has_another_price() =>
        TestDevice.Play(async device =>
    {
        var page = await Open(device, 150);
        Tap(device, "page");
        var list = (ScrollList)page.Widgets.Find("itemParent2");
        var delay = device.Disruption = Disruption.DelayResponse(nameof(BuyHeirloomSet));
        TapRow(3);
        device.Tap("confirmLabel");
        // The change below has to fall between the request and its response, or it couldn't
        // collide with the purchase.
        await delay.WaitForRequest();
        _ = Store.UpdateInheritPage(0);                     // the player renames another set
        await delay.End();
        await device.Until(() => Player.Heirlooms.inheritPageInfos.Count == 4);
        // The fourth set is free, so all 150 tickets are left.
        Assert.Equal((150, 80, "", 4), await GetStoredData());
        TapRow(4);
        // Another device is faster, so the price has changed when the request arrives.
        device.Disruption = new(nameof(BuyHeirloomSet), times: 1)
        {
            BeforeRequest = _ => device.Server.ChangeRow<HeirloomInventory>(Player.ObjectId,
                static inventory => inventory.inheritPageInfos.Add(InheritPage.Empty))
        };
        // The client still expects to buy the fifth set, but the server has five by the time the
        // request is handled. The purchase must be refused with a message, and the fifth set
        // counted below is the one from the other device.
        device.Tap("confirmLabel");
        await device.Until(() => device.HasShown(ErrorTexts.SituationChanged));
        Assert.Equal((150, 80, "", 5), await GetStoredData());

        void TapRow(int row)
        {
            device.Screen.App.Stage.Tap(list.Children[row].Find("unlockBtn"));
            device.Screen.Run(.3f, .05f);
        }
    });

    [Theory]
    [InlineData(0)]
    [InlineData(5)]
    [InlineData(30)]
    public void Heirloom_upgrade_is_either_paid_and_granted_or_neither_if_the_client_crashes(int milliseconds) =>
        TestDevice.Play(async device =>
    {
        await Open(device, 250, (Harbour, 1, 15));
        Tap(device, "oneClickUpgradeBtn");
        device.Tap("cashBtn");
        await Task.Delay(milliseconds);         // real time: the client may crash at any moment
        // Stands for the crash: the connection, the account and the data in memory all go, so that
        // what is read after the new sign-in can come only from the server.
        await Cloud.Connection.DisposeAsync();
        Cloud.Connection = device.Server.Connect();
        Player.ForgetAccount();
        Store.ClearMemoryData();
        Assert.True(await device.Enter());
        // The server may still be working on the upgrade.
        await device.Until(static async () => await GetStoredData() is (250, _, "1+15", _) or (150, _, "3+0", _));
    });

    [Fact]
    public void Heirloom_sets_are_reloaded_when_the_player_signs_in_again() => TestDevice.Play(async device =>
    {
        // This name is set in memory only and isn't saved here. If it were still shown after the
        // next sign-in, old data would have survived.
        Player.Heirlooms.inheritPageInfos[0].name = "before";
        await device.SignIn.SignOut();
        device.IsOffline = true;
        // Not awaited, because the page has to be opened while the sign-in is still waiting for
        // the network.
        _ = device.Enter();
        var page = Panel.GetOrCreate<InheritView>(device.Screen.Scene);
        page.Open();
        device.Screen.Run(.5f, .05f);
        device.IsOffline = false;
        await device.Until(() => page.Widgets.Find("statisticsView").Find<Widget>("nameTxt").Text == "传承页1");
        // Default names are translated, even if they were saved in another language.
        Assert.Equal("传承页3", HeirloomSets.GetName(new() { name = "Set #3", ids = [] }));
    });

    [Fact]
    public void Heirloom_set_keeps_changes_from_another_device_after_a_local_change() => TestDevice.Play(async device =>
    {
        // Harbour goes to the first slot and 201 to the second. The other device then empties only
        // the first.
        var page = await Open(device, 0, (Harbour, 1, 1), (201, 1, 1));
        page.Close();
        device.Screen.Run(.5f, .05f);
        await device.Server.ChangeRow<HeirloomInventory>(Player.ObjectId, static inventory =>
        {
            inventory.inheritPageInfos[0].name = "theirs";
            inventory.inheritPageInfos[0].ids[0] = 0;
        });
        // The local change must start from the other device's version, so the test waits until
        // that has arrived.
        await device.Until(static () => Player.Heirlooms.inheritPageInfos[0].name == "theirs");
        page.Open();
        device.Screen.Run(.5f, .05f);
        device.Screen.App.Stage.Tap(page.Widgets.Find<ScrollList>("slots").Children[0]);
        device.Screen.Run(.3f, .05f);
        device.Screen.App.Stage.Tap(page.Widgets.Find<ScrollList>("backupItems").Children[0]);
        Tap(device, "equip");
        await Store.WaitForWrites();
        var set = (await device.Server.GetRows<HeirloomInventory>(Player.ObjectId)).Single().inheritPageInfos[0];
        // The new name and the second slot come from the server's version, and Harbour is back
        // through the local change. A client that saved its old copy of the set would lose the
        // name.
        Assert.Equal(("theirs", Harbour, 201), (set.name, set.ids[0], set.ids[1]));
    });

    [Fact]
    public void Match_receives_every_attribute_of_an_heirloom_set_and_none_of_an_empty_set()
    {
        using var test = new TestScene();
        Player.Heirlooms.infos = [.. GameData.Content.Assets.All<InheritInfoAsset>()
            .Select(piece => new InheritInfo { id = piece.PieceId, level = 7 })];
        // The first set has one heirloom for each of the nine slots, 103 to 903. The second has
        // nine empty slots.
        Player.Heirlooms.inheritPageInfos =
        [
            new() { ids = [103, 203, 303, 403, 503, 603, 703, 803, 903] },
            new() { ids = [.. new int[9]] }
        ];
        test.App.Scenes.Load(LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7));
        var session = MatchSimulation.Session!;
        var records = new PlayerRecords(session, test.App.Preferences);
        records.SendProfile();
        records.Choose(0, isLock: true);
        HeirloomSets.GetInheritPageInfo(Player.Heirlooms.inheritPageInfos[0].ids, out var totals);
        // Attributes that the set doesn't raise count as 0. Enum.GetValues sorts by value, so the
        // list in GetSentAttributes must keep the order of AttributeType and have an entry for
        // each of its values.
        var expected = Enum.GetValues<AttributeType>()
            .Select(type => totals.Find(total => total.Type == type)?.Value.Raw ?? 0);
        Assert.Equal(expected, GetSentAttributes());
        // Without this, the comparison above would also succeed if both sides were nothing but
        // zeros.
        Assert.True(GetSentAttributes().Count(value => value != 0) > 8);
        // Index 1 is the empty set. Values left over from the first set would show up here.
        records.SelectHeirloomSet(GameData.Heroes[0].HeroName, 1);
        Assert.All(GetSentAttributes(), value => Assert.Equal(0, value));

        long[] GetSentAttributes()
        {
            // Gives the session time to take in the last choice before the player's record is
            // read.
            test.Run(.3f, 1 / 60f);
            var playerRecord = session.Verified.GetPlayerData(0)!;
            Fp[] attributes =
            [
                playerRecord.MaxHealth, playerRecord.HealthRegen,
                playerRecord.PhysicalDamage, playerRecord.MagicDamage,
                playerRecord.PhysicalResistance, playerRecord.MagicResistance,
                playerRecord.Speed, playerRecord.AttackSpeedAddition, playerRecord.CDReduction,
                playerRecord.PhysicalPierceThrough, playerRecord.MagicPierceThrough,
                playerRecord.CriticalHitProbability, playerRecord.CriticalHitEffect,
                playerRecord.PhysicalBloodSucking, playerRecord.MagicBloodSucking
            ];
            // Raw values are compared, so even the smallest difference between the page's totals
            // and the match counts.
            return [.. attributes.Select(value => value.Raw)];
        }
    }
}

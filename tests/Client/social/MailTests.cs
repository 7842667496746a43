/*
 * Checks mails at two levels: the MailBox that loads, claims and removes them, and the MailView
 * page on top of it. Mails are written straight into the server's records for the signed-in
 * player, and the outcome is compared with the stored account and with UserManager's copy. Lost or
 * delayed claim requests create the moments in which a reward could be paid twice or a message
 * could vanish. Two tests stand apart: one answers translation requests from a local HTTP
 * listener, and one formats mails without a server connection.
 */
using System.Net;
using System.Text;
using System.Text.Json.Nodes;
using Velmora.Client.Social;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Social;

[Trait("Needs", "server")]
public sealed class MailTests
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>
    /// Each call builds an independent box with its own view of the mails, so two of them act like
    /// two clients of one account. The callback collects the texts the box would show to the
    /// player.
    /// </summary>
    static async Task<MailBox> LoadMailBox(List<string> messages)
    {
        var box = new MailBox(text => messages.Add($"{text}"));
        await box.Load();
        return box;
    }

    /// <summary>
    /// Type 1 gives coins, with the amount as text, type 2 a hero and type 3 a skin, both by name.
    /// Type 0 with an empty reward makes a plain message.
    /// </summary>
    static Task AddMail(TestDevice device, int type, string reward, string text = "") =>
        device.Server.ChangeRow(Player.ObjectId, (PlayerMail mail) =>
    {
        mail.title = "奖励";
        mail.content = text;
        mail.rewardType = type;
        mail.rewardContent = reward;
    });

    /// <summary>
    /// Uses Run and signs in itself, so the new account starts from a known state and its coins can
    /// be compared with an exact total.
    /// </summary>
    [Fact]
    public void Mail_rewards_are_claimed_only_once_despite_repeated_presses_and_other_clients() =>
        TestDevice.Run(async device =>
    {
        await device.SignIn.SignInWithNewAccount();
        Assert.True(await Store.LoadAll());
        // Deletes the welcome mail.
        await device.Server.Sql<int>("""
            update record set data = '{"userId":"","type":-2}' where class = 'MailForm' returning 1
            """);
        var ownedHero = GameData.Heroes.First(hero => hero.Skins.Length > 0);
        var newHero = GameData.Heroes.Last(hero => hero.Price != null);
        string skin = ownedHero.HeroName + "_1";
        // The player owns this skin beforehand, so the mail that contains it has to pay coins
        // instead.
        await device.GivePlayer((Account account) => account.unlockSkins = new() { [skin] = true });
        // Three rewards are valid: 200 coins, the owned skin and the new hero. The other three
        // can't be resolved: "lots" is no number, "nobody" no hero, and the skin ending in _99
        // doesn't exist.
        await AddMail(device, 1, "200");
        await AddMail(device, 1, "lots");
        await AddMail(device, 2, "nobody");
        await AddMail(device, 3, skin);
        await AddMail(device, 3, ownedHero.HeroName + "_99");
        await AddMail(device, 2, newHero.HeroName);

        var messages = new List<string>();
        // Both boxes load before anything is claimed, so the second still regards rewards as open
        // that the first has already collected.
        var (box, otherBox) = (await LoadMailBox(messages), await LoadMailBox(messages));
        device.Disruption = Disruption.Lose(nameof(ClaimMailReward));              // the first reward stays in its mail
        await box.Claim(box.Mails);
        // Of the three valid rewards only the one whose request was lost is left, so one failure
        // doesn't stop the others.
        Assert.Single(box.Mails, mail => mail is { HasUnclaimedReward: true, IsKnown: true });

        // Four claims compete for the one reward left, two from each box. Exactly one may report a
        // result, and the others must come back empty.
        var claims = await Task.WhenAll(box.Claim(box.Mails), box.Claim(box.Mails), otherBox.Claim(otherBox.Mails),
            otherBox.Claim(otherBox.Mails));
        Assert.Equal(1, claims.Count(claim => !claim.IsEmpty));
        var account = (await Store.GetUserData())!.As<Account>();
        // The 200 coins plus 3000 for the skin already owned make 3200. A reward paid twice would
        // raise the sum.
        Assert.Equal(3200, account.coin);
        Assert.Equal(3200, Player.Coin);
        Assert.True(account.unlockHero[newHero.HeroName]);
        Assert.True(Player.unlockHero[newHero.HeroName]);
        Assert.Equal(["皮肤已存在，奖励3000金币"], messages);

        // Unknown rewards wait for a version of the client that knows them.
        foreach (var mailBox in (MailBox[])[box, otherBox, await LoadMailBox(messages)])
            Assert.Equal((false, 3), (mailBox.HasRewards, mailBox.Mails.Count(mail => mail.HasUnclaimedReward)));
    });

    /// <summary>
    /// The old mails get the times 1 to 1000, far before the new one. A load that stopped after a
    /// limited number of the oldest mails would miss the only reward worth claiming.
    /// </summary>
    [Fact]
    public void New_mail_is_found_among_a_thousand_old_ones() => TestDevice.Play(async device =>
    {
        await device.Server.Sql<int>("""
            insert into record (class, id, owner, slot, revision, created, updated, data)
            with recursive number(n) as (select 1 union all select n + 1 from number where n < 1000)
            select 'MailForm', 'old' || n, @owner, 'old' || n, 1, n, n, '{"type":1}' from number returning 1
            """, new { owner = Player.ObjectId });
        await AddMail(device, 1, "100");
        var box = await LoadMailBox([]);
        Assert.True(box.HasRewards);
    });

    /// <summary>
    /// The reload starts before the removal and the claim, so its answer may describe the mails as
    /// they were. Merging it must not bring back the old state.
    /// </summary>
    [Fact]
    public void Changes_to_mails_are_kept_when_a_reload_ends_later() => TestDevice.Play(async device =>
    {
        await AddMail(device, 1, "100");
        await AddMail(device, 0, "");
        var box = await LoadMailBox([]);
        var reload = box.Load();
        await box.Remove(box.Mails.Single(static mail => !mail.HasReward));
        await box.Claim(box.Mails);
        await reload;
        Assert.All(box.Mails, static mail => Assert.True(mail.IsReceived));
    });

    /// <summary>
    /// The same button claims a reward and, once that is done, can act on a mail that has been
    /// received. The player reopens the mail while the claim is pending, so the late result must
    /// not turn the next tap into a deletion.
    /// </summary>
    [Fact]
    public void Mail_that_is_opened_again_during_a_claim_is_not_deleted_by_the_claim_button() =>
        TestDevice.Play(async device =>
    {
        // Leaves the added mail as the only one, so that row 0 and the final count of 1 are
        // unambiguous.
        await device.Server.Sql<int>("delete from record where class = 'MailForm' returning 1");
        await AddMail(device, 1, "200");
        var page = Panel.GetOrCreate<MailView>(device.Screen.Scene);
        page.Open();
        var mails = page.Widgets.Find<ScrollList>("itemParent");
        await device.Until(() => mails.Count == 1);
        // Only the response is held back, so the client doesn't yet know the outcome when the mail
        // is opened again.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(ClaimMailReward));
        Open();
        device.Tap("confirmLabel");
        Open();
        // Read before the response is released, since the coins rise by 200 as soon as it arrives.
        int oldCoins = Player.Coin;
        await delay.End();
        await device.Until(() => Player.Coin == oldCoins + 200);
        device.Screen.Run(.1f, .05f);
        device.Tap("confirmLabel");
        Assert.Equal(1, mails.Count);

        void Open()
        {
            device.Screen.App.Stage.Tap(mails.Children[0]);
            device.Screen.Run(.3f, .05f);
        }
    });

    [Fact]
    public void Long_mail_scrolls_to_its_end_and_claimed_rewards_have_a_single_button() =>
        TestDevice.Play(async device =>
    {
        await device.Server.Sql<int>("delete from record where class = 'MailForm' returning 1");
        // 500 words with 499 spaces make 2499 characters, enough to need scrolling.
        await AddMail(device, 1, "200", text: string.Join(' ', Enumerable.Repeat("meow", 500)));
        var page = Panel.GetOrCreate<MailView>(device.Screen.Scene);
        page.Open();
        var mails = page.Widgets.Find<ScrollList>("itemParent");
        await device.Until(() => mails.Count == 1);
        device.Screen.App.Stage.Tap(mails.Children[0]);
        device.Screen.Run(.5f, .05f);
        var window = page.Widgets.Find<ScrollList>("scrollView");
        var text = window.Find<Widget>("words");
        // Y grows downwards, so the text window must end at or above the top of the reward.
        Assert.True(window.Bounds.Bottom <= page.Widgets.Find("coinView").Bounds.Y);
        Assert.True(window.ClipsToBounds && text.FitsText());
        window.ScrollToEnd();
        device.Screen.Run(.1f, .05f);
        // At the end of the scroll the last line of text meets the lower edge of the window,
        // within one unit.
        Assert.Equal(window.Bounds.Bottom, text.Bounds.Bottom, 1f);

        device.Press(Key.Escape);
        device.Screen.App.Stage.Tap(page.Widgets.Find("receiveBtn"));
        await device.Until(() => page.Widgets.Find("receivedAllRewardView").IsShown);
        Assert.False(page.Widgets.Find("cancelLabel").IsShown);
        device.Press(Key.Escape);
        // Escape closes only the reward window, and the mail page beneath it stays open.
        Assert.Equal((false, true), (page.Widgets.Find("confirmLabel").IsShown, page.IsOpen));
    });

    [Fact]
    public void Chinese_mail_is_translated_if_there_is_a_translation_service() => TestDevice.Play(async device =>
    {
        using var service = new HttpListener();
        string address = $"http://127.0.0.1:{Server.Tests.TestServer.FreePort()}/";
        service.Prefixes.Add(address);
        service.Start();
        // The copy differs only in the translator's address, so requests go to the listener on
        // this machine.
        Cloud.Edition = Cloud.Edition with { Translator = address };
        device.Screen.App.Texts.Language = "en";
        var label = device.Screen.Root.Add(new Widget { Text = "花园" });

        bool isTranslated = await Translate("""{"translation":"garden"}""");
        Assert.True(isTranslated);
        Assert.Equal("garden", label.Text);
        // Restores the Chinese text that the successful translation replaced, so the last check
        // can tell whether a failure touched the label.
        label.Text = "花园";
        foreach (string invalidResponse in (string[])["", "{}", """{"error":"too long"}"""])
        {
            isTranslated = await Translate(invalidResponse);
            Assert.False(isTranslated);
        }
        // With the listener stopped the request itself fails. This has to end in false and an
        // unchanged label, not in an exception.
        service.Stop();
        isTranslated = await MenuManager.TranslateText(label, "花园");
        Assert.False(isTranslated);
        Assert.Equal("花园", label.Text);

        async Task<bool> Translate(string response)
        {
            // The task isn't awaited yet: it can finish only after the code below has received its
            // request and answered it, so awaiting it here would block the test.
            var translating = MenuManager.TranslateText(label, "花园");
            var call = await service.GetContextAsync();
            var request = JsonNode.Parse(call.Request.InputStream)!;
            Assert.Equal(("zh-CN", "en"), ((string?)request["from"], (string?)request["to"]));
            Assert.Equal("花园", (string?)request["text"]);
            call.Response.ContentType = "application/json";
            call.Response.Close(Encoding.UTF8.GetBytes(response), willBlock: true);
            return await translating;
        }
    });

    /// <summary>
    /// No mail is added here, so the button depends on one the new player already has. The page
    /// closes while the response is held back, and the success message must still appear.
    /// </summary>
    [Fact]
    public void Claim_is_confirmed_even_if_the_player_has_closed_the_mails() => TestDevice.Play(async device =>
    {
        var page = Panel.GetOrCreate<MailView>(device.Screen.Scene);
        page.Open();
        await device.Until(() => page.Widgets.Find("receiveBtn").Visible);
        var delay = device.Disruption = Disruption.DelayResponse(nameof(ClaimMailReward));
        device.Tap("receiveBtn");
        page.Close();
        await delay.End();
        await device.Until(() => device.HasShown("领取成功"));
    });

    /// <summary>
    /// Days are compared by calendar, not by elapsed hours: at 00:05, a mail from 09:05 the day
    /// before is only 15 hours old but already counts as yesterday. Earlier mails show month and
    /// day.
    /// </summary>
    [Fact]
    public void Mails_show_their_date_and_the_result_of_a_report()
    {
        using var test = new TestScene();
        var now = new DateTime(2026, 3, 9, 0, 5, 0, DateTimeKind.Local);
        Assert.Equal("今天 00:01", CreateMail(new(2026, 3, 9, 0, 1, 0)).FormatDate(now));
        Assert.Equal("昨天 09:05", CreateMail(new(2026, 3, 8, 9, 5, 0)).FormatDate(now));
        Assert.Equal("03-07 18:30", CreateMail(new(2026, 3, 7, 18, 30, 0)).FormatDate(now));
        var report = new PlayerMail
        {
            key = "举报反馈3", gameMode = "排位赛", accusationType = "其他行为/挂机，长时间无操作",
            targetName = "<size=99>{0}", deductScore = 5
        };
        string content = CreateMail(now, report).Content;
        Assert.Contains("2026-03-09 00:05", content);
        Assert.Contains(PlayerText.ToSingleLine("<size=99>{0}"), content);
        Assert.Contains(">5</color>", content);

        static Mail CreateMail(DateTime time, PlayerMail? mail = null)
        {
            // The dates in the checks have no kind, and DateTimeOffset treats those as local time,
            // which matches the local "now".
            long milliseconds = new DateTimeOffset(time).ToUnixTimeMilliseconds();
            return new(new(new(PlayerMail.Class, "a", milliseconds, 0, Fields.FromRow(mail ?? new()))));
        }
    }
}

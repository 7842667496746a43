/*
 * Redeems gift codes against a server, through the input page and directly through TapGiftPack.
 * The tests put a code with its prizes on the server, type it and confirm with Enter. They check
 * the messages, the refusal of a second use or of an unknown player, and that the coins arrive
 * even after the page is gone.
 */
using Velmora.Client.Rewards;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.Rewards;

[Trait("Needs", "server")]
public sealed class GiftCodeTests
{
    [Fact]
    public void Gift_code_pays_its_coins_once_and_explains_a_refusal() => TestDevice.Play(async device =>
    {
        // The two coin prizes are separate and have another prize between them, so paying just the
        // first one would give 30 instead of 100.
        var prizes = new[]
        {
            new { name = "金币", number = 30 }, new { name = "鱼", number = 9 }, new { name = "金币", number = 70 }
        };
        await device.Server.InsertRow("GiftCode", "", new { code = "PURR", prizes }, id: "PURR");
        (string, string[])[] cases = [(" purr ", ["金币x30", "金币x70"]), ("PURR", ["LBM100016"])];
        // The first pass shows that spaces and lower case are accepted. The second uses the same
        // code again and expects the refusal.
        foreach (var (typedCode, messages) in cases)
        {
            GiftPackageCodeView.GetOrCreate(device.Screen.Scene).OnChangeActive();
            device.Screen.Run(.1f, .05f);
            // The field already has the focus, and Enter confirms.
            var field = (TextField)device.Screen.App.Stage.Focus!;
            field.OnTextTyped(typedCode);
            field.KeyDown(Key.Enter);
            await device.Until(() => messages.All(device.HasShown));
            Assert.False(device.IsShown("nameInput"));
        }
        // 30 + 70 = 100 on the server. A second payment, for instance after a repeated request on
        // the bad network, would make it 200.
        Assert.Equal(100, (await TapDataStorage.Instance.GetUserData())!.As<Account>().coin);
    }, isNetworkBad: true);

    [Fact]
    public void Gift_code_isnt_accepted_if_the_server_doesnt_know_the_player() => TestDevice.Play(async device =>
    {
        device.Disruption = Disruption.Refuse(nameof(RedeemGiftCode), CloudError.NotSignedIn);
        // Turns the two callbacks into one result that can be awaited: true for success, false for
        // failure.
        var isAccepted = new TaskCompletionSource<bool>();
        new TapGiftPack().ExchangeGiftPack("PURR", _ => isAccepted.SetResult(true), _ => isAccepted.SetResult(false));
        Assert.False(await Wait.For(isAccepted.Task));
    });

    [Fact]
    public void Gift_code_pays_its_coins_even_if_the_player_has_left_the_screen() => TestDevice.Play(async device =>
    {
        var prizes = new[] { new { name = "金币", number = 30 } };
        await device.Server.InsertRow("GiftCode", "", new { code = "PURR", prizes }, id: "PURR");
        GiftPackageCodeView.GetOrCreate(device.Screen.Scene).OnChangeActive();
        device.Screen.Run(.1f, .05f);
        var field = (TextField)device.Screen.App.Stage.Focus!;
        field.OnTextTyped("PURR");
        field.KeyDown(Key.Enter);
        // The scene changes right after Enter, without waiting for the answer, so the payment
        // can't depend on the page.
        device.Show(new LoginScene());
        await device.Until(() => UserManager.Instance.Coin == 30);
    });
}

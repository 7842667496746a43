namespace Velmora.Client.Rewards;

/// <summary>Takes a gift code and gives what it is worth.</summary>
public sealed class GiftPackageCodeView : Component
{
    /// <summary>From one present to the next.</summary>
    const float Beside = 400;

    static readonly int[] explained = [1, 100006, 100008, 100016, 100025];

    /// <summary>On no screen: a code serves once, and its coins come also to who has left this one.</summary>
    readonly TapGiftPack tapGiftPack = new();

    /// <summary>The scene's one.</summary>
    public static GiftPackageCodeView Of(Scene scene) => scene.Root.Component<GiftPackageCodeView>() ?? scene.Root.Attach(new GiftPackageCodeView());

    /// <summary>The window closes with the code on its way; what came of it is told later.</summary>
    public void OnChangeActive() => NewNameView.Of(Scene).Ask("礼包码", "", code =>
    {
        if (string.IsNullOrWhiteSpace(code)) return Task.FromResult(false);
        tapGiftPack.ExchangeGiftPack(code.Trim(), prizes => _ = Cloud.Alone(() => OnExchangeSuccess(prizes)), OnExchangeFail);
        return Task.FromResult(true);
    }, confirm: "兑换");

    async Task OnExchangeSuccess(GiftPackageSuccessData prizes)
    {
        await TapDataStorage.Instance.GetUserData();            // they lie in his account already
        var place = Node.Place.Middle;
        foreach (var prize in prizes.content_obj)
        {
            RewardInfo? got = prize.name switch { "金币" => RewardInfo.Coins(prize.number), "点券" => RewardInfo.Vouchers(prize.number), _ => null };
            if (got == null || IsDestroyed) continue;
            string name = MenuManager.Localization(got.name);
            MessagesUI.AddTo(Scene).AddMessageRaw($"{name}{(char.IsAscii(name[^1]) ? " " : "")}x{prize.number}", "", MessageLevel.None);
            Flight.Unwrap(Scene, got, place);
            place.X += Beside;
        }
    }

    void OnExchangeFail(GiftPackageFailData refusal)
    {
        if (IsDestroyed) return;
        string why = refusal.message != "" ? refusal.message : explained.Contains(refusal.error) ? $"LBM{refusal.error}" : "礼包码兑换失败";
        MessagesUI.AddTo(Scene).AddMessage(why, "", MessageLevel.None);
    }
}

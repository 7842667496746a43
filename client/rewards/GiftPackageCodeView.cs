namespace Velmora.Client.Rewards;

/// <summary>Redeems a gift code.</summary>
public sealed class GiftPackageCodeView : Component
{
    /// <summary>Distance between two rewards.</summary>
    const float RewardSpacing = 400;

    /// <summary>The error codes for which the text table has an explanation.</summary>
    static readonly int[] explainedErrors = [1, 100006, 100008, 100016, 100025];

    /// <summary>
    /// Sends the request. It doesn't depend on the screen, because a code can only be used once: its coins must arrive
    /// even if the player leaves the screen.
    /// </summary>
    readonly TapGiftPack tapGiftPack = new();

    /// <summary>Returns the scene's dialog. The first call creates it.</summary>
    public static GiftPackageCodeView GetOrCreate(Scene scene) =>
        scene.Root.GetComponent<GiftPackageCodeView>() ?? scene.Root.Attach(new GiftPackageCodeView());

    /// <summary>Asks for a code. The window closes at once, and the result appears later.</summary>
    public void OnChangeActive() => NewNameView.GetOrCreate(Scene).Open("礼包码", "", code =>
    {
        if (string.IsNullOrWhiteSpace(code)) return Task.FromResult(false);
        tapGiftPack.ExchangeGiftPack(code.Trim(), prizes => _ = Cloud.RunAndLogErrors(() => OnExchangeSuccess(prizes)),
            OnExchangeFail);
        return Task.FromResult(true);
    }, confirm: "兑换");

    async Task OnExchangeSuccess(GiftPackageSuccessData prizes)
    {
        await TapDataStorage.Instance.GetUserData();            // the account already contains the rewards
        var position = Node.Bounds.Middle;
        foreach (var prize in prizes.content_obj)
        {
            RewardInfo? reward = prize.name switch
            {
                "金币" => RewardInfo.Coins(prize.number),
                "点券" => RewardInfo.Vouchers(prize.number),
                _ => null
            };
            if (reward == null || IsDestroyed) continue;
            string name = MenuManager.Localization(reward.name);
            MessagesUI.AddTo(Scene)
                .AddMessageRaw($"{name}{(char.IsAscii(name[^1]) ? " " : "")}x{prize.number}", "", MessageLevel.None);
            RewardFlight.Unwrap(Scene, reward, position);
            position.X += RewardSpacing;
        }
    }

    void OnExchangeFail(GiftPackageFailData refusal)
    {
        if (IsDestroyed) return;
        string reason = refusal.message;
        if (reason == "") reason = explainedErrors.Contains(refusal.error) ? $"LBM{refusal.error}" : "礼包码兑换失败";
        MessagesUI.AddTo(Scene).AddMessage(reason, "", MessageLevel.None);
    }
}

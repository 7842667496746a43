using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// The hero and skin that the player has chosen from the starter pack before paying. This device stores them, because
/// the client may exit before the pack arrives. It also stores the account, because another player may sign in next.
/// </summary>
public static class PendingPurchase
{
    const string Hero = "novice_gift_pack_select_herokey", Skin = "novice_gift_pack_select_skinkey",
        Account = "novice_gift_pack_select_account";

    static readonly PerGame<Preferences?> storage = new();

    public static void StoreIn(Preferences preferences) => storage.Value = preferences;

    /// <summary>
    /// The chosen hero and skin; null if this player has chosen none on this device. An empty hero or skin means that
    /// the player already owned all that the pack offers.
    /// </summary>
    public static (string Hero, string Skin)? Pack
    {
        get
        {
            if (storage.Value is not { } device || !device.Has(Hero) || !device.Has(Skin)) return null;
            bool isOwn = device.GetText(Account) == UserManager.Instance.ObjectId;
            return isOwn ? (device.GetText(Hero), device.GetText(Skin)) : null;
        }
        set
        {
            Store(Hero, value?.Hero);
            Store(Skin, value?.Skin);
            Store(Account, value == null ? null : UserManager.Instance.ObjectId);
            storage.Value?.Save();                              // the client may crash right after the payment
        }
    }

    static void Store(string key, string? text)
    {
        if (text == null) storage.Value?.Delete(key);
        else storage.Value?.SetText(key, text);
    }
}

using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// What the player has chosen from the starter pack before he paid. This device keeps it, with his account beside it: the
/// game may end before the pack arrives, and somebody else may play here next.
/// </summary>
public static class PendingPurchase
{
    const string Hero = "novice_gift_pack_select_herokey", Skin = "novice_gift_pack_select_skinkey", Account = "novice_gift_pack_select_account";

    static readonly PerGame<Preferences?> device = new();

    public static void Begin(Preferences preferences) => device.Value = preferences;

    /// <summary>Null: this player has chosen nothing here. An empty key: he owned all of that row.</summary>
    public static (string Hero, string Skin)? Pack
    {
        get => device.Value == null || !device.Value.Has(Hero) || !device.Value.Has(Skin)
            || device.Value.GetText(Account) != UserManager.Instance.ObjectId ? null
            : (device.Value.GetText(Hero), device.Value.GetText(Skin));
        set
        {
            foreach (var (key, text) in ((string, string?)[])[(Hero, value?.Hero), (Skin, value?.Skin),
                (Account, value == null ? null : UserManager.Instance.ObjectId)])
                if (text == null) device.Value?.Delete(key);
                else device.Value?.SetText(key, text);
            device.Value?.Save();                              // the money may be gone in a second, and the game, too
        }
    }
}

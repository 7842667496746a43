using System.Text.Json.Serialization;

namespace Velmora.Rules;

[JsonConverter(typeof(JsonStringEnumConverter<GiftKind>))]
public enum GiftKind { Coins, Vouchers, Tickets, Xp, Hero, Skin, Emoticon, EmoticonPack }

/// <summary>A reward, or anything else that a player receives.</summary>
/// <param name="Key">the key of a hero, skin or emoticon, such as "圣女" or "圣女_1"</param>
public sealed record Gift(GiftKind Kind, int Count = 1, string Key = "")
{
    [JsonIgnore] public bool IsLook => Kind is GiftKind.Hero or GiftKind.Skin;

    public static Gift Look(string key) => new(key.Contains('_') ? GiftKind.Skin : GiftKind.Hero, 1, key);

    /// <summary>The coins that replace a hero or skin that the player already has.</summary>
    [JsonIgnore] public Gift InPlace => new(GiftKind.Coins, Kind == GiftKind.Hero ? 500 : 3000);
}

using System.Text.Json.Serialization;

namespace Velmora.Rules;

/// <summary>What a player can receive or buy.</summary>
[JsonConverter(typeof(JsonStringEnumConverter<RewardKind>))]
public enum RewardKind { Coins, Vouchers, Tickets, Xp, Hero, Skin, Emoticon, EmoticonPack }

/// <summary>A reward, or anything else that a player receives.</summary>
/// <param name="Key">the key of a hero, skin or emoticon, such as "圣女" or "圣女_1"</param>
public sealed record Reward(RewardKind Kind, int Count = 1, string Key = "")
{
    [JsonIgnore] public bool IsHeroOrSkin => Kind is RewardKind.Hero or RewardKind.Skin;

    public static Reward HeroOrSkin(string key) => new(key.Contains('_') ? RewardKind.Skin : RewardKind.Hero, 1, key);

    /// <summary>The coins that replace a hero or skin that the player already has.</summary>
    [JsonIgnore] public Reward DuplicateCompensation => new(RewardKind.Coins, Kind == RewardKind.Hero ? 500 : 3000);
}

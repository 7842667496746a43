using System.Text.Json;

namespace Velmora.Online;

/// <summary>What differs between the editions of the game; data/online/edition.json.</summary>
/// <param name="UsePlatformSdk">Players choose how they sign in. Otherwise this device's account is signed in by itself.</param>
/// <param name="IsTestUser">A build for testers: an account for each device, and none of the questions at the door.</param>
/// <param name="CommunityPages">Where players meet outside the game.</param>
/// <param name="LeastVersion">Older versions are turned away with the text <paramref name="TooOld"/>.</param>
public sealed record Edition(string Channel, string Payment, string Region, string TestUsers, string ChatManagers, string[] CommunityPages, string LeastVersion, string TooOld, bool HasStandIns, GiftCodeService GiftCodes, RoomSettings Rooms,
    bool UsePlatformSdk = false, bool IsTestUser = false, string PrivacyPage = "")
{
    public bool IsRegionCN => Region == "cn";

    public static JsonSerializerOptions Comments { get; } = new(CloudJson.Options) { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true, RespectRequiredConstructorParameters = true };

    public static Edition Read(string data) =>
        JsonSerializer.Deserialize<Edition>(File.ReadAllText(Path.Combine(data, "online", "edition.json")), Comments)!;
}

/// <param name="Address">Of the service's host; empty: our own server.</param>
public sealed record GiftCodeService(string Address, string ClientId, string Nonce);

using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Engine;
using Velmora.Running;

namespace Velmora.Online;

/// <summary>The differences between the editions of the game. Read from data/online/edition.json.</summary>
/// <param name="Channel">Where this edition is sold, such as "tap".</param>
/// <param name="Payment">How players pay: "empty" (not at all), "tap", "easy", "vesk", "oru" or "kestrane".</param>
/// <param name="Region">"cn" or "global".</param>
/// <param name="TestUsers">ID of the row that lists testers and streamers.</param>
/// <param name="ChatManagers">ID of the row that lists chat moderators.</param>
/// <param name="CommunityPages">Web pages of the player community.</param>
/// <param name="LeastVersion">The oldest version that may play.</param>
/// <param name="TooOld">Key of the text that players of older versions see.</param>
/// <param name="HasStandIns">For trials: whether players sign in by name, and the shop takes no money.</param>
/// <param name="GiftCodes">The service that redeems gift codes.</param>
/// <param name="Rooms">Settings of the room service.</param>
/// <param name="UpdatePage">Web page with the newest version.</param>
/// <param name="UsePlatformSdk">
/// Whether players choose how to sign in. If false, the game signs in with the device's account.
/// </param>
/// <param name="IsTestUser">
/// Whether this is a build for testers, in which each device has an account, and the checks before sign-in are skipped.
/// </param>
/// <param name="PrivacyPage">Web page with the privacy policy; empty: the game shows no link.</param>
/// <param name="Stores">The store platform's settings for this game, by region: "cn" and "global".</param>
/// <param name="Oru">Settings of the publisher "oru".</param>
/// <param name="SupportReplay">Whether matches are saved on the device, so that players can watch them.</param>
/// <param name="Gateway">The web page where players pay.</param>
/// <param name="TaskAddress">Web address of the daily tasks; empty: the tasks come from the game's data files.</param>
/// <param name="PictureHosts">The only hosts from which players' avatars are loaded.</param>
/// <param name="Server">The server to play on, written as for --server; empty: the game starts its own.</param>
/// <param name="Translator">Web address of the service that translates mail; empty: mail isn't translated.</param>
public sealed record Edition(string Channel, string Payment, string Region, string TestUsers, string ChatManagers,
    string[] CommunityPages, string LeastVersion, string TooOld, bool HasStandIns, GiftCodeService GiftCodes,
    RoomSettings Rooms, string UpdatePage = "", bool UsePlatformSdk = false, bool IsTestUser = false,
    string PrivacyPage = "", Dictionary<string, StorePlatformSettings>? Stores = null, OruChannel? Oru = null,
    bool SupportReplay = false, GatewaySettings? Gateway = null, string TaskAddress = "", string[]? PictureHosts = null,
    string Server = "", string Translator = "")
{
    public bool IsRegionCN => Region == "cn";

    public StorePlatformSettings Store => Stores?.GetValueOrDefault(IsRegionCN ? "cn" : "global") ?? new("", "", "");

    /// <summary>Null if the game starts its own server.</summary>
    public Uri[]? Servers => Server.Length == 0 ? null : ServerAddress.ParseAll(Server);

    public static JsonSerializerOptions JsonOptions { get; } = new(CloudJson.Options)
    {
        ReadCommentHandling = JsonCommentHandling.Skip,
        AllowTrailingCommas = true,
        RespectRequiredConstructorParameters = true
    };

    /// <summary>Accepts incomplete files, because operators write only the settings that they change.</summary>
    static readonly JsonSerializerOptions partialOptions =
        new(JsonOptions) { RespectRequiredConstructorParameters = false };

    static readonly string[] settingNames =
        [.. typeof(Edition).GetConstructors()[0].GetParameters().Select(static field => field.Name!)];

    /// <summary>
    /// Reads the edition from the game's data. Settings in the edition.json of the device's settings folder replace it.
    /// </summary>
    public static Edition Read(string data)
    {
        const string FileName = "edition.json";
        var settings = Parse(Path.Combine(data, "online", FileName), "data/online/" + FileName);
        if (UserFolder.FindSettings(FileName) is { } path) Replace(settings, Parse(path, path));
        return settings.Deserialize<Edition>(JsonOptions)!;
    }

    /// <summary>
    /// Replaces the settings that the second object contains, and keeps all others. In a group of settings, only the
    /// given ones are replaced.
    /// </summary>
    static void Replace(JsonObject settings, JsonObject changes)
    {
        foreach (var (name, value) in changes)
            if (value is JsonObject group && settings[name] is JsonObject knownGroup) Replace(knownGroup, group);
            else if (value != null) settings[name] = value.DeepClone();
    }

    /// <param name="displayName">The file's name in error messages.</param>
    static JsonObject Parse(string file, string displayName)
    {
        string text = File.ReadAllText(file);
        try
        {
            var options = new JsonDocumentOptions
            {
                CommentHandling = JsonCommentHandling.Skip,
                AllowTrailingCommas = true
            };
            var settings = JsonNode.Parse(text, null, options) as JsonObject
                ?? throw new JsonException("the file must begin with { and end with }");
            if (settings.Select(static field => field.Key).Except(settingNames).FirstOrDefault() is { } unknownName)
            {
                int line = text.Split($"\"{unknownName}\"")[0].Count(static c => c == '\n');
                string knownNames = string.Join(", ", settingNames);
                throw new JsonException($"unknown setting {unknownName}. Known settings: {knownNames}", null, line, 0);
            }
            // Throws if a setting has a wrong type, or an address is invalid.
            _ = JsonSerializer.Deserialize<Edition>(text, partialOptions)!.Servers;
            return settings;
        }
        catch (JsonException exception)
        {
            string reason = exception.Message.Split(" Path:")[0];
            throw new DataException($"{displayName}:{exception.LineNumber + 1 ?? 1}: {reason}");
        }
        catch (FormatException exception) { throw new DataException($"{displayName}:1: {exception.Message}"); }
    }
}

/// <summary>The game's registration with the store platform.</summary>
/// <param name="ClientId">The game's ID on the platform.</param>
/// <param name="ClientToken">A secret that only the build contains.</param>
/// <param name="Address">The platform's service.</param>
public sealed record StorePlatformSettings(string ClientId, string ClientToken, string Address);

/// <summary>The game's registration with a publisher that manages its own users.</summary>
/// <param name="Host">The publisher's service, which verifies users; empty: the game's own server verifies
/// them.</param>
/// <param name="AppId">The game's ID at the publisher.</param>
/// <param name="AppKey">A secret that signs requests and is never sent.</param>
public sealed record OruChannel(string Host, int AppId, string AppKey);

/// <summary>The service that redeems gift codes.</summary>
/// <param name="Address">The service's host; empty: the game's own server.</param>
/// <param name="ClientId">The game's name in the service.</param>
/// <param name="Nonce">A word that each request contains and its signature covers.</param>
public sealed record GiftCodeService(string Address, string ClientId, string Nonce);

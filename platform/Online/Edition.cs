using System.Text.Json;
using System.Text.Json.Nodes;
using Velmora.Engine;
using Velmora.Running;

namespace Velmora.Online;

/// <summary>What differs between the editions of the game; data/online/edition.json.</summary>
/// <param name="Channel">Where it is sold, as "tap".</param>
/// <param name="Payment">How players pay: "empty" (not at all), "tap", "easy", "vesk", "oru" or "kestrane".</param>
/// <param name="Region">"cn", or "global".</param>
/// <param name="TestUsers">The row that names testers and streamers.</param>
/// <param name="ChatManagers">The row that names who keeps order in the chat.</param>
/// <param name="CommunityPages">Where players meet outside the game.</param>
/// <param name="LeastVersion">Older versions are turned away.</param>
/// <param name="TooOld">What they read then, a term of the texts.</param>
/// <param name="HasStandIns">Signing in by name, and a shop that takes no money, to try things out.</param>
/// <param name="GiftCodes">Who exchanges them.</param>
/// <param name="Rooms">The room service.</param>
/// <param name="UpdatePage">The web page that has the newest version.</param>
/// <param name="UsePlatformSdk">Players choose how they sign in. Otherwise this device's account is signed in by itself.</param>
/// <param name="IsTestUser">A build for testers: an account for each device, and none of the questions at the door.</param>
/// <param name="PrivacyPage">The web page with the privacy policy; empty: nothing leads there.</param>
/// <param name="Stores">The store platform's terms for this game, "cn" and "global".</param>
/// <param name="Oru">The publisher of that name.</param>
/// <param name="SupportReplay">Matches are kept on the device to be seen again.</param>
/// <param name="Gateway">The web page where players pay.</param>
/// <param name="TaskAddress">Where each day's tasks come from; empty: the game's data have them.</param>
/// <param name="PictureHosts">Only from there players' pictures are fetched.</param>
/// <param name="Server">Where the game plays, as after --server; empty: at one of its own.</param>
/// <param name="Translator">Of the service that translates letters; empty: they stay as they are.</param>
public sealed record Edition(string Channel, string Payment, string Region, string TestUsers, string ChatManagers, string[] CommunityPages,
    string LeastVersion, string TooOld, bool HasStandIns, GiftCodeService GiftCodes, RoomSettings Rooms,
    string UpdatePage = "", bool UsePlatformSdk = false, bool IsTestUser = false, string PrivacyPage = "", Dictionary<string, StoreTerms>? Stores = null,
        OruChannel? Oru = null, bool SupportReplay = false, GatewaySettings? Gateway = null, string TaskAddress = "", string[]? PictureHosts = null,
        string Server = "", string Translator = "")
{
    public bool IsRegionCN => Region == "cn";

    public StoreTerms Store => Stores?.GetValueOrDefault(IsRegionCN ? "cn" : "global") ?? new("", "", "");

    /// <summary>Null: the game brings its own.</summary>
    public Uri[]? Servers => Server.Length == 0 ? null : ServerAddress.ReadAll(Server);

    public static JsonSerializerOptions Comments { get; } =
        new(CloudJson.Options) { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true, RespectRequiredConstructorParameters = true };

    /// <summary>What is a part of it, as where an operator only says what differs.</summary>
    static readonly JsonSerializerOptions part = new(Comments) { RespectRequiredConstructorParameters = false };

    static readonly string[] names = [.. typeof(Edition).GetConstructors()[0].GetParameters().Select(static field => field.Name!)];

    /// <summary>With what is set on this machine in place of what came with the game.</summary>
    public static Edition Read(string data)
    {
        const string File = "edition.json";
        var all = Parse(Path.Combine(data, "online", File), "data/online/" + File);
        if (HomePath.OfSettings(File) is { } own)
            foreach (var (name, value) in Parse(own, own)) all[name] = value?.DeepClone();
        return all.Deserialize<Edition>(Comments)!;
    }

    /// <param name="called">for who has to mend it</param>
    static JsonObject Parse(string file, string called)
    {
        string text = File.ReadAllText(file);
        try
        {
            var all = JsonNode.Parse(text, null, new() { CommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true }) as JsonObject
                ?? throw new JsonException("this begins with { and ends with }");
            if (all.Select(static field => field.Key).Except(names).FirstOrDefault() is { } odd)
            {
                int line = text.Split($"\"{odd}\"")[0].Count(static c => c == '\n');
                throw new JsonException($"there is no {odd}; there are {string.Join(", ", names)}", null, line, 0);
            }
            _ = JsonSerializer.Deserialize<Edition>(text, part)!.Servers;
            return all;
        }
        catch (JsonException fault) { throw new DataException($"{called}:{fault.LineNumber + 1 ?? 1}: {fault.Message.Split(" Path:")[0]}"); }
        catch (FormatException fault) { throw new DataException($"{called}:1: {fault.Message}"); }
    }
}

/// <summary>What the store's platform knows a game by.</summary>
/// <param name="ClientId">the game's number there</param>
/// <param name="ClientToken">a secret of the build</param>
/// <param name="Address">of its service</param>
public sealed record StoreTerms(string ClientId, string ClientToken, string Address);

/// <summary>A publisher who knows its own users.</summary>
/// <param name="AppId">The game's number there.</param>
/// <param name="Host">Of the publisher's service, which is asked whether its user is who he says; empty: our own server.</param>
/// <param name="AppKey">A secret: requests are signed with it, and never carry it.</param>
public sealed record OruChannel(string Host, int AppId, string AppKey);

/// <summary>The service that exchanges gift codes.</summary>
/// <param name="Address">Of the service's host; empty: our own server.</param>
/// <param name="ClientId">The game's name there.</param>
/// <param name="Nonce">A word that each request carries, and its signature with it.</param>
public sealed record GiftCodeService(string Address, string ClientId, string Nonce);

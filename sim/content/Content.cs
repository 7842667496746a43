using System.Security.Cryptography;
using System.Text;
using System.Text.RegularExpressions;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>All game data, ready for matches.</summary>
public sealed unsafe partial class Content
{
    public required Assets Assets { get; init; }

    /// <summary>Heroes by their index.</summary>
    public required HeroInfo[] Heroes { get; init; }

    string Root { get; init; } = "";
    string[] Files { get; init; } = [];

    /// <summary>
    /// Files with prices. Matches don't read these files, but client and server both calculate with them. If the copies
    /// differed, the server would reject every purchase.
    /// </summary>
    static readonly string[] priceFiles = ["pethome/collections.json", "pethome/pethome.json"];

    /// <summary>
    /// Hash of the rules and of all data that client and server share. Programs with the same fingerprint simulate a
    /// match identically. The prices of heroes are left out, because the server sends them.
    /// </summary>
    public string Fingerprint => field ??= ComputeFingerprint();

    string ComputeFingerprint()
    {
        var files = ReadTexts([.. Files, .. priceFiles]).OrderBy(static file => file.Key, StringComparer.Ordinal);
        var texts = files.Select(static file => file.Key + '\n' + PricePattern().Replace(file.Value, ""));
        string text = string.Join('\n', texts.Prepend(CodeFingerprint)).ReplaceLineEndings("\n");
        return Convert.ToHexStringLower(SHA256.HashData(Encoding.UTF8.GetBytes(text)));
    }

    [GeneratedRegex("\"(Coins|Vouchers)\": *[0-9]+")] private static partial Regex PricePattern();

    /// <summary>Hash of all code that affects matches.</summary>
    public static string CodeFingerprint { get; } =
        new StreamReader(typeof(Content).Assembly.GetManifestResourceStream("Rules")!).ReadToEnd().Trim();

    /// <summary>Reads the data folder next to the program or in a folder above it.</summary>
    /// <exception cref="DataException">
    /// The data is invalid. The message has a line for each error, with file, line and fix.
    /// </exception>
    public static Content Load() => Load(DataFolder.Find());

    public static Content Load(string root) => Load(new DataFolder(root));

    /// <summary>Reads data that <see cref="GetSharedFiles"/> has returned before.</summary>
    public static Content Load(IReadOnlyDictionary<string, string> textsByPath) =>
        Load(new DataFolder("", textsByPath));

    static Content Load(DataFolder data)
    {
        var content = data.ReadAll() ? Read(data, out _) : null;
        if (content == null || data.Errors.Count > 0) throw new DataException(string.Join('\n', data.Errors));
        return content;
    }

    /// <summary>
    /// Returns the texts of all files that affect matches, by path. Sounds are listed with an empty text.
    /// </summary>
    public Dictionary<string, string> GetSharedFiles() => ReadTexts(Files);

    Dictionary<string, string> ReadTexts(string[] files) =>
        files.ToDictionary(static path => path,
            path => path.EndsWith(".json") ? File.ReadAllText(Path.Combine(Root, path)) : "");

    internal static Content Read(DataFolder data, out PrototypeReader prototypes)
    {
        var components = new MatchRules().Components;
        Task.Run(() => components.ToList().ForEach(kind => Shape.Of(kind.Type)));   // slow, so do it in the background
        prototypes = new PrototypeReader(data.Assets, components, data, "Look", "Name");
        data.Assets.Add("shared/walking", new KCCSettings());
        foreach (var (name, value) in data.Read("shared/prototypes.json").Fields)
            prototypes.Declare("shared/" + name, value);
        var heroes = new HeroReader(data, prototypes);
        var equipment = new EquipmentReader(data, prototypes);
        var map = new MapReader(data, prototypes);
        // Prototypes refer to each other by name, so all of them must be declared before any is filled.
        heroes.Declare();
        equipment.Declare();
        map.Declare();
        prototypes.FillAll();
        foreach (var prototype in data.Assets.All<EntityPrototype>()) SetMissingMaximums(prototype);
        equipment.Read();
        map.Read();
        new BotReader(data).Read();
        new NameReader(data).Read();
        heroes.ReadFirstMatches();
        heroes.Finish(firstGank: 40, gankStep: (Fp)0.6, gankTime: 4);
        return new()
        {
            Assets = data.Assets, Heroes = heroes.Heroes, Root = data.Root, Files = [.. data.RequestedFiles]
        };
    }

    /// <summary>For stats without a maximum, sets the maximum to the initial value.</summary>
    static void SetMissingMaximums(EntityPrototype prototype)
    {
        var unit = prototype.Find<CharacterData>();
        if (unit == null) return;
        foreach (var member in Shape.Of<CharacterStats>().Members)
        {
            if (member.Shape.Type != typeof(StatsData)) continue;
            var stat = (StatsData*)((byte*)&unit->BaseStats + member.Offset);
            if (stat->MaxValue == 0 && stat->Value > 0) stat->MaxValue = stat->Value;
        }
    }

    /// <summary>Returns settings with the values that all matches share.</summary>
    public RuntimeConfig NewConfig() => new()
    {
        Map = new(AssetId.Of(MapReader.GardenName)),
        ShopInfo = new(AssetId.Of("equipment/shop")),
        Lvlup = new(AssetId.Of("shared/level_up")),
        Recall = new(AssetId.Of("shared/recall")),
        BotPrototypes = [.. Heroes.Select(hero => hero.Prototype)],
        BotName = [.. Heroes.Select(hero => hero.HeroName)],
    };

    /// <summary>Creates a match with the maximum number of slots. Bots take the slots without a player.</summary>
    /// <exception cref="InvalidDataException">The settings are invalid. The message says why in one line.</exception>
    public MatchSetup NewMatch(RuntimeConfig config)
    {
        if (SettingsCheck.FindError(Assets, config) is { } error) throw new InvalidDataException(error);
        return new(new MatchRules(), Assets, config, Frame.MaxPlayers, config.Seed);
    }

    /// <inheritdoc cref="NewMatch(RuntimeConfig)"/>
    public MatchSetup NewMatch(byte[] settings) => NewMatch(RuntimeConfig.FromByteArray(settings));
}

using System.Security.Cryptography;
using System.Text;
using System.Text.RegularExpressions;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>All of the game's data, ready for matches.</summary>
public sealed unsafe partial class Content
{
    public required Assets Assets { get; init; }

    /// <summary>In the order that gives them their index.</summary>
    public required HeroInfo[] Heroes { get; init; }

    string Root { get; init; } = "";
    string[] Files { get; init; } = [];

    /// <summary>
    /// No match reads them, but a game reckons with its own when its player buys something, and the server with its: other prices there would
    /// be refused each time.
    /// </summary>
    static readonly string[] priced = ["pethome/collections.json", "pethome/pethome.json"];

    /// <summary>
    /// Of the rules and all data that game and server both read: whoever has the same one makes the same match of the same ticks. What a hero
    /// costs the server tells, and changes none.
    /// </summary>
    public string Fingerprint => field ??= Convert.ToHexStringLower(SHA256.HashData(Encoding.UTF8.GetBytes(
        string.Join('\n', Texts([.. Files, .. priced]).OrderBy(static file => file.Key, StringComparer.Ordinal)
            .Select(static file => file.Key + '\n' + Price().Replace(file.Value, "")).Prepend(Program)).ReplaceLineEndings("\n"))));

    [GeneratedRegex("\"(Coins|Vouchers)\": *[0-9]+")] private static partial Regex Price();

    /// <summary>Of all code that has a say in matches.</summary>
    public static string Program { get; } =
        new StreamReader(typeof(Content).Assembly.GetManifestResourceStream("Rules")!).ReadToEnd().Trim();

    /// <summary>Reads the data folder beside the program or above it.</summary>
    /// <exception cref="DataException">Something is wrong with the data: a line for each fault, with file, line and mend.</exception>
    public static Content Load() => Load(DataFolder.Find());

    public static Content Load(string root) => Load(new DataFolder(root));

    /// <summary>As the data were when somebody packed them.</summary>
    public static Content Load(IReadOnlyDictionary<string, string> pack) => Load(new DataFolder("", pack));

    static Content Load(DataFolder data)
    {
        var content = data.ReadAll() ? Read(data, out _) : null;
        return content != null && data.Complaints.Count == 0 ? content : throw new DataException(string.Join('\n', data.Complaints));
    }

    /// <summary>The texts of all files that matches follow from. Of sounds only that they are there.</summary>
    public Dictionary<string, string> Pack() => Texts(Files);

    Dictionary<string, string> Texts(string[] files) =>
        files.ToDictionary(static path => path, path => path.EndsWith(".json") ? File.ReadAllText(Path.Combine(Root, path)) : "");

    internal static Content Read(DataFolder data, out PrototypeReader prototypes)
    {
        var components = new MatchRules().Components;
        Task.Run(() => components.ToList().ForEach(kind => Shape.Of(kind.Type)));     // takes a while, but not ours
        prototypes = new PrototypeReader(data.Assets, components, data, "Look", "Name");
        data.Assets.Add("shared/walking", new KCCSettings());
        foreach (var (name, value) in data.Read("shared/prototypes.json").Fields) prototypes.Declare("shared/" + name, value);
        var heroes = new HeroReader(data, prototypes);
        var equipment = new EquipmentReader(data, prototypes);
        var map = new MapReader(data, prototypes);
        heroes.Declare();
        equipment.Declare();
        map.Declare();
        prototypes.FillAll();
        foreach (var prototype in data.Assets.All<EntityPrototype>()) StartAtTheMost(prototype);
        equipment.Read();
        map.Read();
        new BotReader(data).Read();
        new NameReader(data).Read();
        heroes.ReadFirstMatches();
        heroes.Finish(40, (Fp)0.6, 4);
        return new() { Assets = data.Assets, Heroes = heroes.Heroes, Root = data.Root, Files = [.. data.Used] };
    }

    /// <summary>A stat without a greatest value of its own starts at it.</summary>
    static void StartAtTheMost(EntityPrototype prototype)
    {
        var unit = prototype.Find<CharacterData>();
        if (unit == null) return;
        foreach (var member in Shape.Of<CharacterStats>().Members)
        {
            if (member.Shape.Type != typeof(StatsData)) continue;
            var stat = (StatsData*)((byte*)&unit->BaseStats + member.At);
            if (stat->MaxValue == 0 && stat->Value > 0) stat->MaxValue = stat->Value;
        }
    }

    /// <summary>What the settings of every match have in common.</summary>
    public RuntimeConfig NewConfig() => new()
    {
        Map = new(AssetId.Of(MapReader.Garden)),
        ShopInfo = new(AssetId.Of("equipment/shop")),
        Lvlup = new(AssetId.Of("shared/level_up")),
        Recall = new(AssetId.Of("shared/recall")),
        BotPrototypes = [.. Heroes.Select(hero => hero.Prototype)],
        BotName = [.. Heroes.Select(hero => hero.HeroName)],
    };

    /// <summary>It has all slots, however few people may come: bots take the others.</summary>
    /// <exception cref="InvalidDataException">No match can be played with these settings; one line says why.</exception>
    public MatchSetup NewMatch(RuntimeConfig config) => SettingsCheck.Fault(Assets, config) is { } fault ? throw new InvalidDataException(fault)
        : new(new MatchRules(), Assets, config, Frame.MaxPlayers, config.Seed);

    /// <inheritdoc cref="NewMatch(RuntimeConfig)"/>
    public MatchSetup NewMatch(byte[] settings) => NewMatch(RuntimeConfig.FromByteArray(settings));
}

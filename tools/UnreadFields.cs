using System.Text.Json;
using System.Text.Json.Serialization;
using System.Text.RegularExpressions;
using Velmora.Server;

namespace Velmora.Tools;

/// <summary>
/// Finds fields in data files that no code reads. A misspelt field has no effect, so nobody would notice it. The
/// readers of heroes, prototypes, equipment, the map and screens report unknown fields themselves; the types of
/// all other tables are listed here.
/// </summary>
static partial class UnreadFields
{
    static readonly (Regex Files, Type Type)[] tables =
    [
        (FilePattern("bots/bots"), typeof(Bots)), (FilePattern("emoticons"), typeof(EmoticonPack[])),
        (FilePattern("online/edition"), typeof(Edition)),
        (FilePattern("online/searches"), typeof(QuickMatchConfig)),
        (FilePattern("online/tasks"), typeof(TaskCatalogue)),
        (FilePattern("online/season"), typeof(BattlePassRewardConfig)),
        (FilePattern("online/rows"), typeof(SharedRows)), (FilePattern("pethome/pethome"), typeof(PetConfigData)),
        (FilePattern("pethome/collections"), typeof(CollectionConfig)),
        (FilePattern("tutorials/.*"), typeof(Client.Core.Tutorial)),
        (FilePattern("sounds/mix"), typeof(Dictionary<string, float>)), (FilePattern("names/bots"), typeof(Names)),
        (FilePattern("equipment/heirlooms"), typeof(Dictionary<string, Heirloom>)),
        (FilePattern("heroes/first_matches"), typeof(FirstMatches)),
        (FilePattern("heroes/.*/skin_1"), typeof(SkinColours)),
        (FilePattern("art/.*|heroes/.*/fx/.*|heroes/.*/look"), typeof(Look))
    ];

    static readonly Regex checkedElsewhere =
        FilePattern("heroes/(order|.*/hero)|shared/.*|equipment/(commodities|objects|skills)|map/.*|screens/.*");

    // The fields of files that the code reads piece by piece, without a type of their own.
    sealed record Bots(string[] events, Dictionary<string, string> blackboard, Dictionary<string, BotNumbers> strengths,
        BotStep[] casual, BotStep[] ranked, BotNumbers numbers, Dictionary<string, BotNumbers> roles, string start,
        Dictionary<string, BotState> states);
    sealed class BotNumbers : Dictionary<string, float>;
    sealed record BotStep(string[] foes, string friends, int matches = 0);
    sealed record BotState(string? @in = null, string? start = null, JsonElement[]? enter = null,
        JsonElement[]? @do = null, BotTransition[]? go = null);
    sealed record BotTransition(string to, string? on = null, JsonElement? after = null, JsonElement[]? @if = null,
        string[]? only = null);
    sealed record SharedRows(RewardForAllPlayers[] RewardsEveryoneForm, RankLevel[] RankData,
        SignInRewards[] SignInData, Prices[] HeroPriceList);
    sealed record Names(string avatar, string[] en, string[] es, string[] pt, string[] zh);
    sealed record Heirloom(string Name, Dictionary<string, float[]> AttributeInfos);
    sealed record FirstMatches(string Learner, string Opponent, string[] Friends, string[] Foes, string[] Later,
        string[] NotDrawn);
    sealed record SkinColours(string[] effects, Dictionary<string, string> colours);
    sealed record Look(int fps, Dictionary<string, Clip> clips, Dictionary<string, string>? parents = null,
        Dictionary<string, JsonElement>? components = null);
    sealed record Clip(int frames, Dictionary<string, Key[]> tracks, bool loop = false);
    sealed record Key(float f = 0, float x = 0, float y = 0, float r = 0, float s = 0, float sx = 0, float sy = 0,
        float a = 0, float z = 0, string e = "", string v = "");

    static readonly JsonSerializerOptions strictOptions =
        new(Edition.JsonOptions) { UnmappedMemberHandling = JsonUnmappedMemberHandling.Disallow };

    static Regex FilePattern(string files) => new($"^({files})\\.json$");

    /// <param name="dataFolder">the data folder, which must have no other errors</param>
    public static IEnumerable<string> Find(string dataFolder)
    {
        foreach (string file in Directory.EnumerateFiles(dataFolder, "*.json", SearchOption.AllDirectories)
            .Order(StringComparer.Ordinal))
        {
            string name = Path.GetRelativePath(dataFolder, file).Replace('\\', '/');
            if (checkedElsewhere.IsMatch(name)) continue;
            var type = Array.Find(tables, table => table.Files.IsMatch(name)).Type;
            if (type == null)
                yield return $"data/{name}:1: misspelt fields in this file wouldn't be found; "
                    + "add its type to tools/UnreadFields.cs";
            else if (FindError(File.ReadAllText(file), type) is { } error) yield return $"data/{name}:{error}";
        }
    }

    static string? FindError(string json, Type type)
    {
        try
        {
            JsonSerializer.Deserialize(json, type, strictOptions);
            return null;
        }
        catch (JsonException exception)
        {
            return $"{exception.LineNumber + 1 ?? 1}: {exception.Message.Split(" Path:")[0]}";
        }
    }
}

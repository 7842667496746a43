using System.Text.Json;

namespace Velmora.Server;

/// <summary>How many rows of a class there are.</summary>
enum Rows { OneEach, Many, Global }

/// <summary>Who writes a class of rows: its owner, those who played the match, chat administrators, nobody.</summary>
enum Writers { Owner, Team, Administrators, Nobody }

/// <summary>What a class of records holds and who may do what with it.</summary>
/// <param name="IsPrivate">Only its owner reads it.</param>
sealed record Rights(Rows Rows, Writers Writers = Writers.Owner, bool IsPrivate = false)
{
    /// <summary>What a new row has in fields that nobody wrote.</summary>
    public Dictionary<string, JsonElement> Defaults { get; init; } = [];

    /// <summary>Fields that only the server changes.</summary>
    public string[] Fixed { get; init; } = [];

    /// <summary>When given, the only fields that players change.</summary>
    public string[]? Open { get; init; }

    static readonly Rights oneEach = new(Rows.OneEach), global = new(Rows.Global, Writers.Nobody);

    static readonly Dictionary<string, Rights> all = new()
    {
        ["UserForm"] = new(Rows.OneEach)
        {
            Fixed = ["voucher", "freeChangeNameCount"],
            Defaults = Values(new
            {
                voucher = 0, cash = 0, changeNameCount = 0, freeChangeNameCount = 1,
                signInDay = 0, signInTime = "", isfirstWeekRewards = true, firstWeekRewardsSignInDay = 0
            })
        },
        ["QualifyingForm"] = oneEach, ["CustomForm"] = oneEach, ["BattleData"] = oneEach, ["MatchingForm"] = oneEach, ["SuspensionForm"] = oneEach,
        ["CreditScoreForm"] = oneEach, ["PlayerXpForm"] = oneEach, ["ShareForm"] = oneEach, ["UserCustomPermissions"] = oneEach,
        ["MonthlyCardForm"] = oneEach, ["PetForm"] = oneEach, ["BattlePassForm"] = oneEach,
        ["InheritForm"] = new(Rows.OneEach) { Defaults = Values(new { keyCount = 0, chestIndex = 0, openChestCount = 0 }) },
        ["CompetitionInfoForm"] = new(Rows.Many, Writers.Team), ["CompetitionRecordForm"] = new(Rows.Many),
        ["MailForm"] = new(Rows.Many, IsPrivate: true) { Defaults = Values(new { type = 0, isReceive = false }) },
        ["RechargeOrderForm"] = new(Rows.Many, IsPrivate: true),
        ["RewardsPersonalForm"] = new(Rows.Many, IsPrivate: true) { Open = ["isReceive"] },
        ["ChatBannedForm"] = new(Rows.OneEach, Writers.Administrators),
        ["RankData"] = global, ["SignInData"] = global, ["HeroPriceList"] = global, ["TestUserForm"] = global, ["ChatManageForm"] = global,
        ["RewardsEveryoneForm"] = global
    };

    public static Rights Of(string className) => all.TryGetValue(className, out var rights) ? rights
        : throw new CloudException(Refused.NotFound, "there are no records named " + className);

    /// <summary>A player's fields of a new row, or changes of one that exists.</summary>
    public void Check(IReadOnlyDictionary<string, JsonElement> fields, bool isNew)
    {
        foreach (var (name, value) in fields)
        {
            bool isOpen = Open == null ? !Fixed.Contains(name) || (isNew && JsonElement.DeepEquals(value, Defaults[name])) : !isNew && Open.Contains(name);
            if (!isOpen) throw new CloudException(Refused.Forbidden, $"players don't write {name}");
        }
    }

    static Dictionary<string, JsonElement> Values(object values) =>
        CloudJson.Write(values).EnumerateObject().ToDictionary(p => p.Name, p => p.Value);
}

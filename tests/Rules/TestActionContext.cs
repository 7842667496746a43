using System.Text.Json;

namespace Velmora.Rules.Tests;

/// <summary>
/// A player's rows, for testing rules without a server. Tests set the player's own rows and shared rows by their class:
/// <code>
/// var player = new TestActionContext { [Account.Class] = new { coin = 500 } };
/// Assert.Equal(player.Apply(new ClaimDailyCoins()).Count, player.Coins - 500);
/// Assert.Equal(0, player.Get&lt;HeirloomInventory&gt;().keyCount);          // rows that weren't set are empty
/// Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new ClaimDailyCoins()));
/// </code>
/// </summary>
sealed class TestActionContext
{
    readonly Dictionary<string, Row[]> rows = [];

    public TestActionContext()
    {
        this[Account.Class] = new { };
        this[Prices.Class] = new { heroPrice = new Dictionary<string, int> { ["虎妞"] = 888, ["悟空"] = 8888 } };
    }

    /// <summary>The server's time, in UTC.</summary>
    public DateTime Now { get; set; } = new(2027, 1, 1, 12, 0, 0);

    /// <summary>The random numbers for rewards and dice.</summary>
    public Random Chance { get; set; } = new(1);

    public object this[string name] { set => SetAll(name, [value]); }

    public void SetAll(string name, IEnumerable<object> values) => rows[name] = [.. values.Select((value, i) =>
    {
        var fields = CloudJson.Read<Dictionary<string, JsonElement>>(CloudJson.Write(value));
        return new Row(new(name, $"{i}", 0, 0, fields));
    })];

    /// <summary>Loads a row from the game's data, such as <c>data/online/season.json</c>.</summary>
    public void Load(string name, string file)
    {
        string json = File.ReadAllText(Path.Combine(Sim.DataFolder.Find(), "online", file));
        var fields = JsonSerializer.Deserialize<Dictionary<string, JsonElement>>(json, Edition.JsonOptions)!;
        rows[name] = [new(new(name, "", 0, 0, fields))];
    }

    public Row Row(string name) => rows.GetValueOrDefault(name)?[0] ?? Velmora.Online.Row.Empty(name);

    public T Get<T>() where T : class, IRow, new() => Row(T.Class).Copy().As<T>();

    public int Coins => Get<Account>().coin;

    public T Apply<T>(PlayerAction<T> action) => Apply(action.Classes, action.Apply);

    /// <summary>Runs a rule that only the server uses.</summary>
    public T Apply<T>(string[] classes, Func<ActionContext, T> rule)
    {
        string[] neededClasses = [Account.Class, Prices.Class, .. classes];
        var copies = neededClasses.Distinct().SelectMany(name => rows.GetValueOrDefault(name) ?? [Row(name)])
            .Select(static row => row.Copy());
        var context = new ActionContext(Now, Chance, copies);
        var result = rule(context);
        foreach (var row in context.ChangedRows) rows[row.Class] = [row.Copy()];
        return result;
    }

    /// <returns>the reason for which the action is refused, one of <see cref="CloudError"/></returns>
    public int GetRefusal<T>(PlayerAction<T> action) => Assert.Throws<CloudException>(() => Apply(action)).Code;
}

using Velmora.Running;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Heroes and skins by every name that players see, in any language: "Lady Halo", "聖女", or "Lady Halo Lily" for a skin.
/// </summary>
sealed class HeroAndSkinNames
{
    const int Shown = 5;

    readonly List<(string Name, string Key)> all = [];

    public HeroAndSkinNames(DataFolder data)
    {
        var texts = new TextTable(Path.Combine(data.Root, "texts"), Path.Combine(data.Root, "heroes"));
        foreach (var folder in data.Read("heroes/order.json").Items)
        {
            var hero = data.Read($"heroes/{folder.Text}/hero.json");
            string heroKey = hero["HeroName"]!.Text;
            all.AddRange(texts.FindAll(heroKey).Prepend(heroKey).Select(name => (name, heroKey)));
            int number = 0;
            foreach (var skin in hero["Skins"]?.Items ?? [])
            {
                number++;
                string key = $"{heroKey}_{number}";
                var skinNames = texts.FindAll(skin["Name"]!.Text);
                var fullNames = texts.FindAll(heroKey)
                    .Zip(skinNames, static (heroName, skinName) => $"{heroName} {skinName}");
                all.AddRange(fullNames.Prepend(key).Select(name => (name, key)));
            }
        }
    }

    /// <returns>The name in the database.</returns>
    /// <exception cref="FormatException">Nothing has this name.</exception>
    public string Find(string name)
    {
        foreach (var good in all)
            if (good.Name.Equals(name, StringComparison.OrdinalIgnoreCase)) return good.Key;
        var near = all
            .OrderBy(good => good.Name.Contains(name, StringComparison.OrdinalIgnoreCase)
                ? 0 : Difference(good.Name, name))
            .DistinctBy(static good => good.Key).Take(Shown);
        string similar = string.Join(", ", near.Select(static good => good.Name));
        throw new FormatException($"there is no hero or skin called {name}. Similar names: {similar}");
    }

    /// <summary>Returns how many letters must be added, removed or changed to turn one name into the other.</summary>
    static int Difference(string one, string other)
    {
        int[] last = [.. Enumerable.Range(0, other.Length + 1)];
        for (int i = 1; i <= one.Length; i++)
        {
            int before = last[0];
            last[0]++;
            for (int j = 1; j < last.Length; j++)
            {
                bool isSame = char.ToLowerInvariant(one[i - 1]) == char.ToLowerInvariant(other[j - 1]);
                int changed = before + (isSame ? 0 : 1);
                (before, last[j]) = (last[j], Math.Min(Math.Min(last[j], last[j - 1]) + 1, changed));
            }
        }
        return last[^1];
    }
}

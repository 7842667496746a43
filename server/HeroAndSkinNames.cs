using Velmora.Running;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>
/// Finds heroes and skins by any name that players see, in any language: "Lady Halo", "聖女", or "Lady Halo Lily" for a
/// skin.
/// </summary>
sealed class HeroAndSkinNames
{
    const int MaxSuggestions = 5;

    readonly List<(string Name, string Key)> entries = [];

    public HeroAndSkinNames(DataFolder data)
    {
        var texts = new TextTable(Path.Combine(data.Root, "texts"), Path.Combine(data.Root, "heroes"));
        foreach (var folder in data.Read("heroes/order.json").Items)
        {
            var hero = data.Read($"heroes/{folder.Text}/hero.json");
            string heroKey = hero["HeroName"]!.Text;
            entries.AddRange(texts.FindAll(heroKey).Prepend(heroKey).Select(name => (name, heroKey)));
            int number = 0;
            foreach (var skin in hero["Skins"]?.Items ?? [])
            {
                number++;
                string key = $"{heroKey}_{number}";
                var skinNames = texts.FindAll(skin["Name"]!.Text);
                var fullNames = texts.FindAll(heroKey)
                    .Zip(skinNames, static (heroName, skinName) => $"{heroName} {skinName}");
                entries.AddRange(fullNames.Prepend(key).Select(name => (name, key)));
            }
        }
    }

    /// <returns>The name by which the database stores the hero or the skin.</returns>
    /// <exception cref="FormatException">Nothing has this name.</exception>
    public string Find(string name)
    {
        foreach (var entry in entries)
            if (entry.Name.Equals(name, StringComparison.OrdinalIgnoreCase)) return entry.Key;
        var closest = entries
            .OrderBy(entry => entry.Name.Contains(name, StringComparison.OrdinalIgnoreCase)
                ? 0 : GetEditDistance(entry.Name, name))
            .DistinctBy(static entry => entry.Key).Take(MaxSuggestions);
        string similar = string.Join(", ", closest.Select(static entry => entry.Name));
        throw new FormatException($"there is no hero or skin called {name}. Similar names: {similar}");
    }

    /// <summary>Returns how many letters must be added, removed or changed to turn one name into the other.</summary>
    static int GetEditDistance(string one, string other)
    {
        int[] lastRow = [.. Enumerable.Range(0, other.Length + 1)];
        for (int i = 1; i <= one.Length; i++)
        {
            int diagonal = lastRow[0];
            lastRow[0]++;
            for (int j = 1; j < lastRow.Length; j++)
            {
                bool isSame = char.ToLowerInvariant(one[i - 1]) == char.ToLowerInvariant(other[j - 1]);
                int replaced = diagonal + (isSame ? 0 : 1);
                (diagonal, lastRow[j]) = (lastRow[j], Math.Min(Math.Min(lastRow[j], lastRow[j - 1]) + 1, replaced));
            }
        }
        return lastRow[^1];
    }
}

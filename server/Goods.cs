using Velmora.Running;
using Velmora.Sim;

namespace Velmora.Server;

/// <summary>Cats and clothes, by every name that players read in any language: "Lady Halo", "聖女", and "Lady Halo Lily" for what she wears.</summary>
sealed class Goods
{
    const int Shown = 5;

    readonly List<(string Name, string Key)> all = [];

    public Goods(DataFolder data)
    {
        var texts = new TextTable(Path.Combine(data.Root, "texts"), Path.Combine(data.Root, "heroes"));
        foreach (var folder in data.Read("heroes/order.json").Items)
        {
            var hero = data.Read($"heroes/{folder.Text}/hero.json");
            string cat = hero["HeroName"]!.Text;
            all.AddRange(texts.FindAll(cat).Prepend(cat).Select(name => (name, cat)));
            int number = 0;
            foreach (var skin in hero["Skins"]?.Items ?? [])
            {
                string key = $"{cat}_{++number}";
                all.AddRange(texts.FindAll(cat).Zip(texts.FindAll(skin["Name"]!.Text), static (its, own) => $"{its} {own}").Prepend(key)
                    .Select(name => (name, key)));
            }
        }
    }

    /// <returns>what the books call it</returns>
    /// <exception cref="FormatException">Nothing is called so.</exception>
    public string Find(string name)
    {
        foreach (var good in all)
            if (good.Name.Equals(name, StringComparison.OrdinalIgnoreCase)) return good.Key;
        var near = all.OrderBy(good => good.Name.Contains(name, StringComparison.OrdinalIgnoreCase) ? 0 : Difference(good.Name, name))
            .DistinctBy(static good => good.Key).Take(Shown);
        throw new FormatException($"no cat and no clothes are called {name}; near that are: {string.Join(", ", near.Select(static good => good.Name))}");
    }

    /// <summary>How many letters have to be put in, taken out or changed to make one name of the other.</summary>
    static int Difference(string one, string other)
    {
        int[] last = [.. Enumerable.Range(0, other.Length + 1)];
        for (int i = 1; i <= one.Length; i++)
        {
            int before = last[0]++;
            for (int j = 1; j < last.Length; j++)
            {
                int changed = before + (char.ToLowerInvariant(one[i - 1]) == char.ToLowerInvariant(other[j - 1]) ? 0 : 1);
                (before, last[j]) = (last[j], Math.Min(Math.Min(last[j], last[j - 1]) + 1, changed));
            }
        }
        return last[^1];
    }
}

/*
 * Fills the AIUserData asset with bot names for each language, checking every list through Names.
 */
using System.Security.Cryptography;
using System.Text;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>
/// Reads the names of bots. Chinese names also have an avatar, whose address is derived from the name.
/// </summary>
sealed class NameReader(DataFolder data)
{
    public void Read()
    {
        var file = data.Read("names/bots.json");
        string avatar = file["avatar"]?.Text ?? "";
        data.Assets.Add(AIUserData.AssetName, new AIUserData
        {
            aiName_en = Names(file, "en"), aiName_es = Names(file, "es"), aiName_pt = Names(file, "pt"),
            data = [.. Names(file, "zh").Select(name => KeyValuePair.Create(name, avatar.Replace("{0}", Hash(name))))],
        });
    }

    /// <summary>
    /// The same name always gives the same 64 hexadecimal digits, so the avatar's address needs no
    /// entry of its own in the file.
    /// </summary>
    static string Hash(string name) => Convert.ToHexStringLower(SHA256.HashData(Encoding.UTF8.GetBytes(name)));

    string[] Names(DataNode file, string language)
    {
        // A missing entry, a value that isn't a list and a short list all end here, with an empty
        // result.
        if (file[language] is not { IsList: true, Items.Count: >= 6 } list)
        {
            data.ReportError(file, $"\"{language}\" needs a list of at least six names, one for each bot");
            return [];
        }
        // Length counts UTF-16 units, so an emoji can take two or more. Names that break the limit
        // are reported but stay in the result.
        foreach (var name in list.Items)
            if (name.Text.Length is 0 or > QString64.MaxUnits)
                data.ReportError(name, $"\"{name.Text}\" must have 1 to {QString64.MaxUnits} characters");
        return [.. list.Items.Select(name => name.Text)];
    }
}

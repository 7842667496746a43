using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>
/// The secrets of this device, such as account keys and platform tokens. Nobody can restore a lost key, so there are
/// two files with the same content. If one is damaged, it is restored from the other.
/// </summary>
public sealed class Secrets(string? file = null)
{
    readonly string file = file ?? UserFolder.Combine("secrets.json");
    Preferences[]? files;

    /// <summary>Both files. If they can't be read, the next access reads them again.</summary>
    Preferences[] Files => files ??= Read();

    /// <summary>The secret with this name; null if there is none.</summary>
    public string? this[string name]
    {
        get => Files[0].Has(name) ? Files[0].GetText(name) : null;
        set
        {
            foreach (var copy in Files)
                if (value == null) copy.Delete(name);
                else copy.SetText(name, value);
            Save();
        }
    }

    public IEnumerable<string> Names => Files[0].Names;

    /// <summary>Why the latest secrets will be lost when the client exits; null if one of the files is saved.</summary>
    public string? SaveError => files is [{ SaveError: { } error }, { SaveError: not null }] ? error : null;

    /// <summary>Writes all secrets that aren't on the disk yet.</summary>
    public void Save()
    {
        foreach (var copy in files ?? []) copy.Save();
    }

    /// <exception cref="IOException">
    /// No secret was found, but one of the files can't be read. It may contain the key of the player's account, so the
    /// client mustn't create another account.
    /// </exception>
    Preferences[] Read()
    {
        Preferences first = new(file, isPrivate: true), second = new(file + ".copy", isPrivate: true);
        string[] names = [.. first.Names.Union(second.Names)];
        if (names.Length == 0 && !(first.IsRead && second.IsRead)) throw new IOException($"{file} can't be read");
        foreach (string name in names)
        {
            string value = first.Has(name) ? first.GetText(name) : second.GetText(name);
            first.SetText(name, value);
            second.SetText(name, value);
        }
        first.Save();
        second.Save();
        return [first, second];
    }
}

/*
 * Lists the JSON files of a folder by name without extension and raises Chosen with the tapped
 * one; the list has no names until Populate reads the folder.
 */
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>Fills a list with the names of all files in a data folder.</summary>
public sealed class PopulateDropdown(string folder) : Component
{
    string[] names = [];

    public event Action<string>? Chosen;

    protected override void OnCreate()
    {
        var list = (ScrollList)Node;
        list.Bind = (row, index) => ((Widget)row).Text = names[index];
        list.OnTap(index => Chosen?.Invoke(names[index]));
    }

    public void Populate()
    {
        // Replaced before Count is set, because Bind looks up names by row index.
        names = [.. Directory.GetFiles(DataPath.Combine(folder), "*.json")
            .Select(file => Path.GetFileNameWithoutExtension(file))
            .Order(StringComparer.Ordinal)];
        var list = (ScrollList)Node;
        list.Count = names.Length;
        list.Refresh();
    }
}

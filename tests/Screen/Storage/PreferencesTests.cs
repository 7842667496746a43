/*
 * Checks that preferences survive restarts, a second window, a locked file, failed saves and
 * damaged files. A restart is imitated by creating another Preferences object for the same path,
 * which reads what is on the disk. Changes stay in memory until Save writes them, and BackUp makes
 * the copy from which a lost file is restored.
 */
using Velmora.Screen.Storage;

namespace Velmora.Screen.Tests.Storage;

public sealed class PreferencesTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();

    /// <summary>
    /// The folder "deep" doesn't exist at first, so the first Save has to create it as well.
    /// </summary>
    string FilePath => Path.Combine(folder.FullName, "deep", "preferences.json");
    public void Dispose() => folder.Delete(true);

    [Fact]
    public void Preferences_survive_a_restart()
    {
        var first = new Preferences(FilePath);
        first.SetInt("mode", 2);
        first.SetFloat("volume", .3f);
        first.SetText("name", "喵\"小侠");
        first.Save();
        // Checks the object that was changed and one that has read the file, as both must give the
        // same answers.
        foreach (var p in new[] { first, new Preferences(FilePath) })
        {
            Assert.Equal((2, 2f), (p.GetInt("mode"), p.GetFloat("mode")));
            Assert.Equal((.3f, "喵\"小侠"), (p.GetFloat("volume"), p.GetText("name")));
            // "name" holds a text, so GetInt returns the given default of 7.
            Assert.Equal((7, true, false), (p.GetInt("name", 7), p.Has("volume"), p.Has("none")));
        }
    }

    [Fact]
    public void Two_windows_save_preferences_without_overwriting_each_other()
    {
        var first = new Preferences(FilePath);
        first.SetText("name", "喵");
        first.SetInt("old", 1);
        first.Save();
        var second = new Preferences(FilePath);
        // Both objects have read the same file by now, and from here on each has changes the other
        // doesn't know.
        first.SetInt("volume", 3);
        second.SetInt("mode", 2);
        second.Delete("old");
        second.Save();
        // Must write only its own change: writing all its values would lose "mode" and bring back
        // "old".
        first.Save();
        var reloaded = new Preferences(FilePath);
        Assert.Equal((3, 2, "喵"), (reloaded.GetInt("volume"), reloaded.GetInt("mode"), reloaded.GetText("name")));
        Assert.False(reloaded.Has("old"));
    }

    [Fact]
    public void Saving_preferences_is_delayed_while_another_program_uses_the_file()
    {
        var preferences = new Preferences(FilePath);
        preferences.SetInt("mode", 2);
        preferences.Save();
        preferences = new(FilePath);
        preferences.SetInt("volume", 3);
        // The file is locked during this call. Save must not throw, and has to remember the change
        // for later.
        using (File.Open(FilePath, FileMode.Open, FileAccess.ReadWrite, FileShare.None)) preferences.Save();
        Assert.Equal(2, new Preferences(FilePath).GetInt("mode"));
        preferences.Save();
        Assert.Equal(3, new Preferences(FilePath).GetInt("volume"));
    }

    [Fact]
    public void Failed_save_of_preferences_is_repeated_by_the_next_save()
    {
        var preferences = new Preferences(FilePath);
        preferences.SetInt("mode", 2);
        File.WriteAllText(Path.GetDirectoryName(FilePath)!, "");         // makes saving fail, as a full disk would
        preferences.Save();
        File.Delete(Path.GetDirectoryName(FilePath)!);
        // Nothing was set since the failed attempt, so the change must still count as unsaved.
        preferences.Save();
        Assert.Equal(2, new Preferences(FilePath).GetInt("mode"));
    }

    [Fact]
    public void Damaged_preferences_files_are_renamed_and_kept()
    {
        Directory.CreateDirectory(Path.GetDirectoryName(FilePath)!);
        // The last two are valid JSON, but no objects with names and values.
        string[] damagedTexts = ["{\"mode\":", "", "[1]", "null"];
        foreach (string text in damagedTexts)
        {
            File.WriteAllText(FilePath, text);
            Assert.False(new Preferences(FilePath).Has("mode"));
        }
        string[] files = Directory.GetFiles(Path.GetDirectoryName(FilePath)!);
        // The renamed files need different names, or a later one would replace an earlier one.
        // Both sides are sorted because GetFiles guarantees no order.
        Assert.Equal(damagedTexts.Order(), files.Select(File.ReadAllText).Order());
    }

    [Fact]
    public void Damaged_preferences_file_that_cant_be_renamed_stays_unchanged()
    {
        // Many file systems allow 255 characters in a name, which leaves 5 here.
        string name = Path.Combine(folder.FullName, new string('a', 250));          // no room for an ending
        File.WriteAllText(name, "{\"mode\":");
        var preferences = new Preferences(name);
        preferences.SetInt("volume", 3);
        preferences.Save();
        // The new value can be read from memory, but Save must not overwrite the damaged text that
        // couldn't be put aside.
        Assert.Equal((3, "{\"mode\":"), (preferences.GetInt("volume"), File.ReadAllText(name)));
    }

    /// <summary>After a power cut, some file systems leave an empty file.</summary>
    [Fact]
    public void Lost_preferences_are_restored_from_their_copy()
    {
        var preferences = new Preferences(FilePath);
        preferences.SetInt("mode", 2);
        preferences.Save();
        preferences.BackUp();
        foreach (string? text in (string?[])["", "{\"mode\":", null])
        {
            if (text == null) File.Delete(FilePath);
            else File.WriteAllText(FilePath, text);
            Assert.Equal(2, new Preferences(FilePath).GetInt("mode"));
            // Without the copy, the next object can only find "mode" if the restored preferences
            // were written back to the main file.
            File.Delete(FilePath + ".copy");
            preferences = new(FilePath);
            Assert.Equal(2, preferences.GetInt("mode"));
            // Changes a value in each round, so that there is something to save, and BackUp then
            // makes a new copy for the next round.
            preferences.SetInt("run", preferences.GetInt("run") + 1);
            preferences.Save();
            preferences.BackUp();
        }
    }
}

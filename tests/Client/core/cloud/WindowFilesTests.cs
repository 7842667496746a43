/*
 * Checks how WindowFiles and Secrets keep an account and settings when two windows share a folder,
 * the folder is unusable, or a file is damaged or locked. The tests provoke these states with real
 * temporary files. Each cleans up in its last step, so a failed assertion leaves files behind.
 */
namespace Velmora.Client.Tests.Core;

public sealed class WindowFilesTests
{
    [Fact]
    public void Each_window_keeps_its_own_account_and_settings()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        // Run 0 writes, and run 1 reads the values back. Both windows are disposed after each run,
        // so the values must come from the folder.
        for (int run = 0; run < 2; run++)
        {
            using WindowFiles firstWindow = new(folder.FullName), secondWindow = new(folder.FullName);
            Assert.Equal((false, true), (firstWindow.HasOtherWindow, secondWindow.HasOtherWindow));
            // The first window has saved before the second asks for its settings. So in run 1 both
            // have "es", but "gear" is "mia" in one and "ben" in the other.
            foreach (var (window, player) in new[] { (firstWindow, "mia"), (secondWindow, "ben") })
            {
                var secrets = window.Secrets();
                var settings = window.Preferences();
                if (run > 0)
                {
                    Assert.Equal((player, player), (secrets["account"], settings.GetText("gear")));
                    Assert.Equal("es", settings.GetText("language"));
                }
                secrets["account"] = player;
                // The second window starts with the language of the first one.
                if (window == firstWindow) settings.SetText("language", "es");
                settings.SetText("gear", player);
                settings.Save();
            }
        }
        folder.Delete(true);
    }

    [Fact]
    public void Window_without_a_usable_folder_still_has_settings_and_an_account()
    {
        string folder = Path.GetTempFileName();                                     // a file, not a folder
        using var window = new WindowFiles(folder);
        var secrets = window.Secrets();
        var settings = window.Preferences();
        secrets["account"] = "mia";
        settings.SetText("gear", "mia");
        settings.Save();
        Assert.Equal(("mia", "mia", false), (secrets["account"], settings.GetText("gear"), window.HasOtherWindow));
        // The assignment has already tried to write. Its failure is reported here instead of being
        // thrown, and the value stays readable in memory.
        Assert.NotNull(secrets.SaveError);
        File.Delete(folder);
        secrets.Save();
        Assert.Null(secrets.SaveError);
        Assert.Equal("mia", window.Secrets()["account"]);
        Directory.Delete(folder, recursive: true);
    }

    [Fact]
    public void Account_keys_survive_a_damaged_or_locked_file()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        string file = Path.Combine(folder.FullName, "secrets.json");
        new Secrets(file)["account"] = "key";
        // Damages one file per pass. The second pass succeeds only if reading in the first has
        // repaired the main file from the copy.
        foreach (string damagedFile in (string[])[file, file + ".copy"])
        {
            File.WriteAllText(damagedFile, "{\"account\":\"k");
            Assert.Equal("key", new Secrets(file)["account"]);
        }
        using (File.Open(file, FileMode.Open, FileAccess.ReadWrite, FileShare.None))
            Assert.Equal("key", new Secrets(file)["account"]);
        File.Delete(file + ".copy");
        var secrets = new Secrets(file);
        using (File.Open(file, FileMode.Open, FileAccess.ReadWrite, FileShare.None))
            Assert.Throws<IOException>(() => secrets["account"]);     // otherwise the client would create a new account
        // The same instance must recover once the lock is gone. The copy deleted above must also
        // exist again, because the last lock opens it.
        Assert.Equal("key", secrets["account"]);
        File.Delete(file);
        using (File.Open(file + ".copy", FileMode.Open, FileAccess.ReadWrite, FileShare.None))
            Assert.Throws<IOException>(() => new Secrets(file)["account"]);
        folder.Delete(true);
    }
}

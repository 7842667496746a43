namespace Velmora.Client.Tests.Core;

public sealed class WindowFilesTests
{
    [Fact]
    public void Windows_have_separate_accounts_and_settings_and_keep_them()
    {
        var folder = Directory.CreateTempSubdirectory("velmora");
        for (int run = 0; run < 2; run++)
        {
            using WindowFiles first = new(folder.FullName), second = new(folder.FullName);
            Assert.Equal((false, true), (first.IsBesideAnother, second.IsBesideAnother));
            foreach (var (window, player) in new[] { (first, "mia"), (second, "ben") })
            {
                var (secrets, settings) = (window.Secrets(), window.Preferences());
                if (run > 0) Assert.Equal((player, player, "es"),
                    (secrets["account"], settings.GetText("gear"), settings.GetText("language")));
                secrets["account"] = player;
                if (window == first) settings.SetText("language", "es");             // the second window starts with it
                settings.SetText("gear", player);
                settings.Save();
            }
        }
        folder.Delete(true);
    }
}

namespace Velmora.Client.Tests.Core;

public sealed class MusicTests : IDisposable
{
    readonly TestScene test = new();
    readonly LoopPlaybackClip music;

    public MusicTests() =>
        music = test.Root.Attach(new LoopPlaybackClip { LobbyBgmClips = ["ui/SaleSound"], BattleBgmClips = ["ui/CardWoosh", "ui/BackReturnSound"] });

    public void Dispose() => test.Dispose();

    void Raise(string name, object? data = null)
    {
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, data), this);
        test.Run(.05f);
    }

    // Files are read beside the game.
    string Next()
    {
        var source = music.audioSource;
        var clip = source.Clip;
        Wait.Here(() =>
        {
            test.Run(.1f);
            return source.Clip != clip;
        }, what: $"{clip} is over");
        return source.Clip;
    }

    [Fact]
    public void It_waits_for_a_volume_and_follows_the_match()
    {
        test.Run(.1f);
        Assert.False(music.audioSource.IsPlaying);
        Raise(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
        Assert.Equal(("ui/SaleSound", .3f, true), (music.audioSource.Clip, music.audioSource.Volume, music.audioSource.IsPlaying));

        Raise(EventTypeName.MUSIC_STOP);
        test.Run(1);
        Assert.False(music.audioSource.IsPlaying);

        Raise(EventTypeName.MUSIC_BATTLE_TOGGLE);
        Assert.Equal("ui/CardWoosh", music.audioSource.Clip);
        Assert.Equal("ui/BackReturnSound", Next());
        Assert.Equal("ui/CardWoosh", Next());
        Next();
        Raise(EventTypeName.MUSIC_BATTLE_TOGGLE);                          // again from its beginning
        Assert.Equal("ui/CardWoosh", music.audioSource.Clip);
    }

    [Fact]
    public void A_tune_that_is_left_in_its_middle_dies_away_also_when_its_scene_has_ended()
    {
        foreach (bool hasEnded in (bool[])[false, true])
        {
            var scene = test.Root.Add(new Node());
            var player = scene.Attach(new LoopPlaybackClip());
            Raise(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
            var tune = player.audioSource;
            Assert.True(tune.IsPlaying);
            if (hasEnded) scene.Destroy();
            else Raise(EventTypeName.MUSIC_STOP);
            Assert.Equal((true, false), (tune.IsPlaying, player.audioSource.IsPlaying));
            test.Run(2);
            Assert.False(tune.IsPlaying);
        }
    }

    [Fact]
    public void Of_menu_and_match_only_the_match_plays_the_battle()
    {
        var match = test.Root.Attach(new LoopPlaybackClip { LobbyBgmClips = [], BattleBgmClips = ["ui/CardWoosh"] });
        Raise(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
        Assert.Equal((true, false), (music.audioSource.IsPlaying, match.audioSource.IsPlaying));
        Raise(EventTypeName.MUSIC_BATTLE_TOGGLE);
        test.Run(.1f);
        Assert.Equal((false, true), (music.audioSource.IsPlaying, match.audioSource.IsPlaying));
    }
}

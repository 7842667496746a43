/*
 * Tests LoopPlaybackClip, the music player, by sending it events and advancing the time of a
 * TestScene. The constructor attaches a player with one lobby track and two battle tracks.
 * RaiseEvent dispatches an event and then runs the scene briefly so that its effect can be seen,
 * and WaitForNextTrack runs it until the name of the track changes. The dispatcher is static, so
 * an event reaches every player that a test has attached.
 */
namespace Velmora.Client.Tests.Core;

public sealed class MusicTests : IDisposable
{
    readonly TestScene test = new();
    readonly LoopPlaybackClip music;

    public MusicTests() => music = test.Root.Attach(new LoopPlaybackClip
    {
        LobbyBgmClips = ["ui/SaleSound"],
        BattleBgmClips = ["ui/CardWoosh", "ui/BackReturnSound"]
    });

    public void Dispose() => test.Dispose();

    void RaiseEvent(string name, object? data = null)
    {
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, data), this);
        test.Run(.05f);
    }

    // Waits until another track begins, and returns its name. Tracks are loaded in the background.
    string WaitForNextTrack()
    {
        // The source is kept from the start, so only a change of track on this same source ends
        // the wait. A playlist with a single track would never end it, because the name stays the
        // same.
        var source = music.audioSource;
        var clip = source.SoundName;
        Wait.BlockUntil(() =>
        {
            test.Run(.1f);
            return source.SoundName != clip;
        }, description: $"{clip} is over");
        return source.SoundName;
    }

    [Fact]
    public void Music_starts_when_its_volume_is_set_and_changes_during_a_match()
    {
        test.Run(.1f);
        Assert.False(music.audioSource.IsPlaying);
        RaiseEvent(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
        // The slider's value is scaled: 1 results in a volume of .3.
        Assert.Equal(("ui/SaleSound", .3f), (music.audioSource.SoundName, music.audioSource.Volume));
        Assert.True(music.audioSource.IsPlaying);

        RaiseEvent(EventTypeName.MUSIC_STOP);
        test.Run(1);
        Assert.False(music.audioSource.IsPlaying);

        RaiseEvent(EventTypeName.MUSIC_BATTLE_TOGGLE);
        Assert.Equal("ui/CardWoosh", music.audioSource.SoundName);
        Assert.Equal("ui/BackReturnSound", WaitForNextTrack());
        Assert.Equal("ui/CardWoosh", WaitForNextTrack());
        // Moves on to the second track first. From the first track, a restart would look the same
        // as no reaction.
        WaitForNextTrack();
        RaiseEvent(EventTypeName.MUSIC_BATTLE_TOGGLE);                          // restarts the playlist
        Assert.Equal("ui/CardWoosh", music.audioSource.SoundName);
    }

    [Fact]
    public void Interrupted_music_fades_out_even_if_its_scene_has_ended()
    {
        foreach (bool hasSceneEnded in (bool[])[false, true])
        {
            var scene = test.Root.Add(new Node());
            var player = scene.Attach(new LoopPlaybackClip());
            RaiseEvent(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
            // The source must be fetched before the interruption, because afterwards the player
            // returns a different one.
            var track = player.audioSource;
            Assert.True(track.IsPlaying);
            if (hasSceneEnded) scene.Destroy();
            else RaiseEvent(EventTypeName.MUSIC_STOP);
            // The old source is still fading out while the player's new source is silent.
            // Destroying the scene must not cut the sound off either.
            Assert.Equal((true, false), (track.IsPlaying, player.audioSource.IsPlaying));
            test.Run(2);
            Assert.False(track.IsPlaying);
        }
    }

    [Fact]
    public void Battle_music_is_played_by_the_match_and_not_by_the_menu()
    {
        // This player has no lobby tracks, so setting the volume starts only the menu's music.
        // After the toggle the menu's player must be silent, although it has battle tracks of its
        // own.
        var match = test.Root.Attach(new LoopPlaybackClip { LobbyBgmClips = [], BattleBgmClips = ["ui/CardWoosh"] });
        RaiseEvent(EventTypeName.MUSIC_VALUE_SLIDER, new FloatData(1));
        Assert.Equal((true, false), (music.audioSource.IsPlaying, match.audioSource.IsPlaying));
        RaiseEvent(EventTypeName.MUSIC_BATTLE_TOGGLE);
        test.Run(.1f);
        Assert.Equal((false, true), (music.audioSource.IsPlaying, match.audioSource.IsPlaying));
    }
}

/*
 * Checks how AudioPlayer starts, limits, mixes and places sounds, using a silent player or devices
 * in memory instead of real hardware. The wave files are generated into a temporary folder, and a
 * sound's name is its path in that folder without the ending. Sounds load asynchronously, so tests
 * that depend on their length wait for GetSound first. After that, time passes through the seconds
 * given to Update, not through the clock.
 */
using System.Buffers.Binary;
using Velmora.Screen.Sound;

namespace Velmora.Screen.Tests.Sound;

public sealed class AudioPlayerTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();
    readonly AudioPlayer audioPlayer;

    public AudioPlayerTests()
    {
        audioPlayer = new(folder.FullName, silent: true);
        foreach (var name in (string[])["a", "b"])
            File.WriteAllBytes(Path.Combine(folder.FullName, name + ".wav"), CreateSilence(seconds: 1));
        audioPlayer.Prepare("a", "b");
        // Blocks because a constructor can't await. From here on both sounds are loaded, and the
        // tests can count on their length of 1 s.
        audioPlayer.GetSound("a").Wait();
        audioPlayer.GetSound("b").Wait();
    }

    public void Dispose()
    {
        audioPlayer.Dispose();
        folder.Delete(true);
    }

    static byte[] CreateSilence(int seconds) => CreateWave(seconds, static _ => 0);

    /// <summary>
    /// Builds a mono wave file with 16 bits per sample and 8000 samples per second: a header of 44
    /// bytes, then 16000 bytes for each second. The function gets the time in seconds and returns
    /// the loudness from 0 to 1.
    /// </summary>
    static byte[] CreateWave(int seconds, Func<float, double> volume)
    {
        var bytes = new byte[44 + 8000 * 2 * seconds];
        "RIFF"u8.CopyTo(bytes);
        "WAVEfmt "u8.CopyTo(bytes.AsSpan(8));
        BinaryPrimitives.WriteInt32LittleEndian(bytes.AsSpan(16), 16);
        BinaryPrimitives.WriteInt16LittleEndian(bytes.AsSpan(20), 1);
        BinaryPrimitives.WriteInt16LittleEndian(bytes.AsSpan(22), 1);
        BinaryPrimitives.WriteInt32LittleEndian(bytes.AsSpan(24), 8000);
        BinaryPrimitives.WriteInt16LittleEndian(bytes.AsSpan(34), 16);
        "data"u8.CopyTo(bytes.AsSpan(36));
        BinaryPrimitives.WriteInt32LittleEndian(bytes.AsSpan(40), bytes.Length - 44);
        // Two bytes are one sample, so offset 32044 is at (32044 - 44) / 16000 = 2 s. The sine
        // advances by .4 per sample, which makes a tone of about 509 Hz.
        for (int offset = 44; offset < bytes.Length; offset += 2)
            BinaryPrimitives.WriteInt16LittleEndian(bytes.AsSpan(offset),
                (short)(volume((offset - 44) / 16000f) * Math.Sin(offset * .2) * short.MaxValue));
        return bytes;
    }

    [Fact]
    public void Sounds_play_for_their_whole_length_even_in_a_silent_game()
    {
        var source = audioPlayer.Play("a")!;
        audioPlayer.Update(.9f);
        Assert.True(source.IsPlaying);
        // Now at 1.1 s, just past the end of the sound.
        audioPlayer.Update(.2f);
        Assert.False(source.IsPlaying);

        source = new(audioPlayer) { SoundName = "b", Loops = true };
        source.Play();
        // Five times the length of the sound, so only the loop can keep it playing until it is
        // faded out.
        audioPlayer.Update(5);
        Assert.True(source.IsPlaying);
        source.FadeOut(.5f);
        audioPlayer.Update(.6f);
        Assert.False(source.IsPlaying);
    }

    [Fact]
    public void Same_sound_plays_at_most_three_times_at_once_and_never_twice_in_a_frame()
    {
        var played = new List<bool>();
        for (int i = 0; i < 5; i++)
        {
            played.Add(audioPlayer.Play("a") != null);
            // The fifth attempt comes after .24 s, when the first sound of 1 s is still playing,
            // so the limit of three is what refuses it. Steps of .06 s are long enough for the
            // same sound to start again, while .02 s below is too short.
            audioPlayer.Update(.06f);
        }
        Assert.Equal([true, true, true, false, false], played);
        var first = audioPlayer.Play("b")!;
        Assert.Null(audioPlayer.Play("b"));                                     // in the same frame
        audioPlayer.Update(.02f);
        Assert.Null(audioPlayer.Play("b"));
        var other = new AudioSource(audioPlayer) { SoundName = "b" };                // not even from another source
        // Play on a source doesn't report a refusal here; the test sees it in IsPlaying.
        other.Play();
        Assert.True(first.IsPlaying && !other.IsPlaying);
    }

    /// <summary>
    /// The values are the number of looping sounds, and the range in which the volume of the other
    /// sounds must lie while the announcer speaks.
    /// </summary>
    [Theory]
    [InlineData(0, .8f, 1)]                                                 // a few sounds aren't lowered
    [InlineData(1, .8f, 1)]
    [InlineData(6, .3f, .4f)]
    public async Task Many_sounds_are_lowered_while_the_announcer_speaks(int sounds, float min, float max)
    {
        var announcer = folder.CreateSubdirectory("announcer");
        File.WriteAllBytes(Path.Combine(announcer.FullName, "a.wav"), CreateSilence(seconds: 1));
        await audioPlayer.GetSound("announcer/a");
        // Updates after each start, because the same sound can't start twice within a very short
        // time.
        for (int i = 0; i < sounds; i++, audioPlayer.Update(.05f))
            new AudioSource(audioPlayer) { SoundName = "b", Loops = true }.Play();
        Assert.Equal(1, audioPlayer.Mix.GetVolume(SoundKind.Screen));
        // Only the name, with its folder, tells the player that this is the announcer.
        audioPlayer.Play("announcer/a");
        audioPlayer.Update(.1f);
        Assert.InRange(audioPlayer.Mix.GetVolume(SoundKind.Screen), min, max);
        // The announcement of 1 s is over after this update; the next one gives the volume .4 s to
        // rise again.
        audioPlayer.Update(1);
        audioPlayer.Update(.4f);
        Assert.Equal(1, audioPlayer.Mix.GetVolume(SoundKind.Screen));
    }

    [Fact]
    public async Task Surrounding_sounds_are_limited_and_lowered_while_the_players_hero_strikes()
    {
        Directory.CreateDirectory(Path.Combine(folder.FullName, "sounds"));
        File.WriteAllText(Path.Combine(folder.FullName, "sounds", "mix.json"),
            """{ "Crowd": 0.8, "BesideOwn": 0.5 }""");
        // Needs a player of its own, created after mix.json was written, because the shared one
        // was created before that file existed.
        using var mixedPlayer = new AudioPlayer(folder.FullName, silent: true);
        await mixedPlayer.Prepare("a", "b");
        var volumes = new Dictionary<SoundKind, float>();
        // Keeps the latest volume reported for each kind of sound; later reports replace earlier
        // ones.
        mixedPlayer.Listener = sound => volumes[sound.Source.Kind] = sound.Volume;
        for (int i = 0; i < 4; i++, mixedPlayer.Update(.1f))
            new AudioSource(mixedPlayer) { SoundName = "a", Loops = true, Kind = SoundKind.Around }.Play();
        mixedPlayer.Update(.1f);
        Assert.Equal(.4f, volumes[SoundKind.Around], .01f);
        mixedPlayer.Play("b", kind: SoundKind.Own);
        mixedPlayer.Update(.2f);
        // The player's own sound stays at 1, while BesideOwn halves the surrounding ones: .4 * 0.5
        // = .2.
        Assert.Equal((1, .2f), (volumes[SoundKind.Own], MathF.Round(volumes[SoundKind.Around], 2)));
        // Runs for 4 s in small steps: "b" ends after 1 s, and the rest is time for the
        // surrounding sounds to return to .4.
        for (int i = 0; i < 40; i++) mixedPlayer.Update(.1f);
        Assert.Equal(.4f, volumes[SoundKind.Around], .01f);
    }

    [Fact]
    public async Task Music_continues_when_an_audio_device_is_added_or_replaced()
    {
        // The loudness tells which part of the song is heard: .01 before 2 s, .2 until 6 s and .8
        // after that. A song that started again from the beginning would be far too quiet for the
        // ranges below.
        File.WriteAllBytes(Path.Combine(folder.FullName, "song.wav"),
            CreateWave(seconds: 9, static time => time < 2 ? .01 : time < 6 ? .2 : .8));
        AudioDevice? device = null;
        // The lambda reads the variable at each call, so assigning `device` is enough to plug in
        // another one. At first there is none.
        using var player = new AudioPlayer(folder.FullName, openDevice: () => device);
        var song = new AudioSource(player) { SoundName = "song", Kind = SoundKind.Music };
        song.Play();
        await player.GetSound("song");
        player.Update(0);
        player.Update(1);
        device = AudioDevice.CreateInMemory(8000);
        // The song is at about 1 + 2 = 3 s here, as GetPeakVolume lets another 2 s pass, so a peak
        // near .2 is expected.
        Assert.InRange(GetPeakVolume(), .1, .3);
        player.Update(3);
        device.Dispose();                                                   // as if headphones were unplugged
        device = AudioDevice.CreateInMemory(8000);
        // Now at about 3 + 3 + 2 = 8 s, in the loud part.
        Assert.InRange(GetPeakVolume(), .4, .9);

        double GetPeakVolume()
        {
            var sound = new float[800];
            player.Update(2);                                                 // enough time to search for a device
            // Polls in real time until the device delivers sound. Update(0) keeps the player
            // working without moving the song forward.
            Wait.BlockUntil(() =>
            {
                player.Update(0);
                device.Render(sound);
                return sound.Max() > 0;
            });
            // The buffer that ended the wait may be silent in part, so the peak is measured in the
            // next one.
            device.Render(sound);
            return sound.Max();
        }
    }

    [Fact]
    public void Sounds_in_front_of_the_listener_are_as_loud_as_those_at_the_side()
    {
        File.WriteAllBytes(Path.Combine(folder.FullName, "tone.wav"), CreateWave(seconds: 1, static _ => .5));
        var tone = DecodedSound.Read(Path.Combine(folder.FullName, "tone.wav"));
        // The last argument is the tolerance: the two powers may differ by 20 percent.
        Assert.Equal(GetPower(0), GetPower(.3f), GetPower(0) * .2);

        double GetPower(float pan)
        {
            using var output = AudioDevice.CreateInMemory(8000);
            var sound = new float[8000];
            output.Start(output.LoadSound(tone), new(new(audioPlayer), 1, pan, 0));
            output.Render(sound);
            // Squares are added up to compare the energy of the sound, which a peak wouldn't show.
            return sound.Sum(static s => s * s);
        }
    }

    [Fact]
    public void Sound_without_a_file_counts_as_missing() => Assert.False(audioPlayer.Has("none"));

    [Fact]
    public void Distant_sounds_are_quieter_and_come_from_their_side()
    {
        audioPlayer.ListenerPosition = new(10, 0);
        // A distance of 2 still counts as full volume, and the same X as the listener's as the
        // middle. At a distance of 10 to the left the sound is a little quieter and the pan
        // negative; at 50 it is silent.
        Assert.Equal((1, 0), audioPlayer.GetVolumeAndPan(new(10, 2)));
        var (volume, pan) = audioPlayer.GetVolumeAndPan(new(0, 0));
        Assert.InRange(volume, .5f, .99f);
        Assert.True(pan < 0);
        Assert.Equal(0, audioPlayer.GetVolumeAndPan(new(60, 0)).Volume);
    }
}

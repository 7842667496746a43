using System.Buffers.Binary;
using Velmora.Screen.Sound;

namespace Velmora.Screen.Tests.Sound;

public sealed class AudioPlayerTests : IDisposable
{
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();
    readonly AudioPlayer speaker;

    public AudioPlayerTests()
    {
        speaker = new(folder.FullName, silent: true);
        foreach (var name in (string[])["a", "b"])
            File.WriteAllBytes(Path.Combine(folder.FullName, name + ".wav"), Silence(seconds: 1));
        speaker.Prepare("a", "b");
        speaker.Read("a").Wait();
        speaker.Read("b").Wait();
    }

    public void Dispose()
    {
        speaker.Dispose();
        folder.Delete(true);
    }

    static byte[] Silence(int seconds) => Wave(seconds, static _ => 0);

    static byte[] Wave(int seconds, Func<float, double> loud)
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
        for (int at = 44; at < bytes.Length; at += 2)
            BinaryPrimitives.WriteInt16LittleEndian(bytes.AsSpan(at),
                (short)(loud((at - 44) / 16000f) * Math.Sin(at * .2) * short.MaxValue));
        return bytes;
    }

    [Fact]
    public void Sounds_play_for_their_whole_length_even_in_a_silent_game()
    {
        var source = speaker.Play("a")!;
        speaker.Update(.9f);
        Assert.True(source.IsPlaying);
        speaker.Update(.2f);
        Assert.False(source.IsPlaying);

        source = new(speaker) { Clip = "b", Loops = true };
        source.Play();
        speaker.Update(5);
        Assert.True(source.IsPlaying);
        source.Fade(.5f);
        speaker.Update(.6f);
        Assert.False(source.IsPlaying);
    }

    [Fact]
    public void Same_sound_plays_at_most_three_times_at_once_and_never_twice_in_a_frame()
    {
        var played = new List<bool>();
        for (int i = 0; i < 5; i++)
        {
            played.Add(speaker.Play("a") != null);
            speaker.Update(.06f);
        }
        Assert.Equal([true, true, true, false, false], played);
        var first = speaker.Play("b")!;
        Assert.Null(speaker.Play("b"));                                     // in the same frame
        speaker.Update(.02f);
        Assert.Null(speaker.Play("b"));
        var other = new AudioSource(speaker) { Clip = "b" };                // not even from another source
        other.Play();
        Assert.True(first.IsPlaying && !other.IsPlaying);
    }

    [Theory]
    [InlineData(0, .8f, 1)]                                                 // a few sounds aren't lowered
    [InlineData(1, .8f, 1)]
    [InlineData(6, .3f, .4f)]
    public async Task Many_sounds_are_lowered_while_somebody_speaks(int sounds, float min, float max)
    {
        var announcer = folder.CreateSubdirectory("announcer");
        File.WriteAllBytes(Path.Combine(announcer.FullName, "a.wav"), Silence(seconds: 1));
        await speaker.Read("announcer/a");
        for (int i = 0; i < sounds; i++, speaker.Update(.05f))
            new AudioSource(speaker) { Clip = "b", Loops = true }.Play();
        Assert.Equal(1, speaker.Mix.ShareOf(SoundKind.Screen));
        speaker.Play("announcer/a");
        speaker.Update(.1f);
        Assert.InRange(speaker.Mix.ShareOf(SoundKind.Screen), min, max);
        speaker.Update(1);
        speaker.Update(.4f);
        Assert.Equal(1, speaker.Mix.ShareOf(SoundKind.Screen));
    }

    [Fact]
    public async Task Surrounding_sounds_are_limited_and_lowered_while_the_players_hero_strikes()
    {
        Directory.CreateDirectory(Path.Combine(folder.FullName, "sounds"));
        File.WriteAllText(Path.Combine(folder.FullName, "sounds", "mix.json"),
            """{ "Crowd": 0.8, "BesideOwn": 0.5 }""");
        using var mixed = new AudioPlayer(folder.FullName, silent: true);
        await mixed.Prepare("a", "b");
        var heard = new Dictionary<SoundKind, float>();
        mixed.Listener = sound => heard[sound.Source.Kind] = sound.Volume;
        for (int i = 0; i < 4; i++, mixed.Update(.1f))
            new AudioSource(mixed) { Clip = "a", Loops = true, Kind = SoundKind.Around }.Play();
        mixed.Update(.1f);
        Assert.Equal(.4f, heard[SoundKind.Around], .01f);
        mixed.Play("b", kind: SoundKind.Own);
        mixed.Update(.2f);
        Assert.Equal((1, .2f), (heard[SoundKind.Own], MathF.Round(heard[SoundKind.Around], 2)));
        for (int i = 0; i < 40; i++) mixed.Update(.1f);
        Assert.Equal(.4f, heard[SoundKind.Around], .01f);
    }

    [Fact]
    public async Task Playing_sound_goes_on_when_an_audio_device_is_added_or_replaced()
    {
        File.WriteAllBytes(Path.Combine(folder.FullName, "song.wav"),
            Wave(seconds: 9, static at => at < 2 ? .01 : at < 6 ? .2 : .8));
        AudioDevice? device = null;
        using var late = new AudioPlayer(folder.FullName, find: () => device);
        var song = new AudioSource(late) { Clip = "song", Kind = SoundKind.Music };
        song.Play();
        await late.Read("song");
        late.Update(0);
        late.Update(1);
        device = AudioDevice.InMemory(8000);
        Assert.InRange(Heard(), .1, .3);
        late.Update(3);
        device.Dispose();                                                   // as if headphones were unplugged
        device = AudioDevice.InMemory(8000);
        Assert.InRange(Heard(), .4, .9);

        double Heard()
        {
            var sound = new float[800];
            late.Update(2);                                                 // time enough to search for a device
            Wait.BlockUntil(() =>
            {
                late.Update(0);
                device.Render(sound);
                return sound.Max() > 0;
            });
            device.Render(sound);
            return sound.Max();
        }
    }

    [Fact]
    public void Sounds_in_front_of_the_listener_are_as_loud_as_those_at_the_side()
    {
        File.WriteAllBytes(Path.Combine(folder.FullName, "tone.wav"), Wave(seconds: 1, static _ => .5));
        var tone = Recording.Read(Path.Combine(folder.FullName, "tone.wav"));
        Assert.Equal(Power(0), Power(.3f), Power(0) * .2);

        double Power(float pan)
        {
            using var output = AudioDevice.InMemory(8000);
            var sound = new float[8000];
            output.Start(output.LoadSound(tone), new(new(speaker), 1, pan, 0));
            output.Render(sound);
            return sound.Sum(static s => s * s);
        }
    }

    [Fact]
    public void Sound_without_a_file_counts_as_missing() => Assert.False(speaker.Has("none"));

    [Fact]
    public void Distant_sounds_are_quieter_and_come_from_their_side()
    {
        speaker.ListenerPosition = new(10, 0);
        Assert.Equal((1, 0), speaker.GetVolumeAndPan(new(10, 2)));
        var (near, left) = speaker.GetVolumeAndPan(new(0, 0));
        Assert.InRange(near, .5f, .99f);
        Assert.True(left < 0);
        Assert.Equal(0, speaker.GetVolumeAndPan(new(60, 0)).Volume);
    }
}

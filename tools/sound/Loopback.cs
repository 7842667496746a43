/*
 * Mixes sounds through OpenAL into an array instead of a device that can be heard. The constructor
 * opens a loopback device with one context; Hear then starts, changes or stops a source for each
 * event, and Render fetches the next stretch of the mix. Time passes only in Render, so events
 * take effect from the following call on. Clips stay in buffers, and stopped sources are used
 * again. The current context belongs to the whole process, so Hear selects its own each time,
 * which lets several instances take turns.
 */
using System.Runtime.InteropServices;
using Velmora.Screen.Sound;

namespace Velmora.Tools.Sound;

/// <summary>
/// A sound device that plays into memory: the game's own sound library mixes there what it would send to the speakers, as fast as it
/// can, and as loud as it gets. Each has its own sources; whatever two of them play adds up as if one had played it.
/// </summary>
sealed unsafe partial class Loopback : IDisposable
{
    const string Library = "openal";
    const int Frequency = 0x1007, Channels = 0x1990, Type = 0x1991, Stereo = 0x1501, Float = 0x1406, Limiter = 0x199A;
    /// <summary>
    /// Looping has the same number as Frequency above, without conflict: one is a property of a
    /// source, the other an attribute of a context.
    /// </summary>
    const int Mono16 = 0x1101, Stereo16 = 0x1103, Pitch = 0x1003, Position = 0x1004, Looping = 0x1007, Buffer = 0x1009, Gain = 0x100A;

    readonly IntPtr device, context;
    readonly Dictionary<string, uint> buffers = [];
    readonly Dictionary<AudioSource, uint> sources = [];
    /// <summary>
    /// Sources that have stopped and wait for reuse, so their number grows only to the most that
    /// ever played at once.
    /// </summary>
    readonly Stack<uint> spare = [];

    public Loopback()
    {
        device = alcLoopbackOpenDeviceSOFT(null);
        // Pairs of attribute and value. The first 0 switches the limiter off, so loud passages
        // keep their true peaks; the last 0 ends the list.
        int* wanted = stackalloc int[] { Frequency, Audio.Rate, Channels, Stereo, Type, Float, Limiter, 0, 0 };
        context = device == 0 ? 0 : alcCreateContext(device, wanted);
        if (context == 0) throw new InvalidOperationException("the sound library can't play into memory");
    }

    /// <summary>Does to a source what the game has just done to it.</summary>
    /// <param name="file">what it plays; read only when it is new</param>
    public void Hear(in Heard heard, Func<string, Recording> file)
    {
        alcMakeContextCurrent(context);
        if (!sources.TryGetValue(heard.Source, out uint source))
        {
            // A reused source still has its old settings, so buffer, looping, volume, position and
            // pitch are all set before it plays.
            sources[heard.Source] = source = spare.TryPop(out uint used) ? used : New();
            alSourcei(source, Buffer, (int)BufferOf(heard.Source.Clip, file));
            alSourcei(source, Looping, heard.Source.Loops ? 1 : 0);
            Set(source, heard);
            alSourcePlay(source);
        }
        else if (heard.Ends) Stop(heard.Source, source);
        else Set(source, heard);
    }

    static uint New()
    {
        uint source;
        alGenSources(1, &source);
        return source;
    }

    static void Set(uint source, in Heard heard)
    {
        alSourcef(source, Gain, heard.Volume);
        // The small distance in depth makes panning gradual. Without it, the slightest pan would
        // put the sound fully to one side.
        alSource3f(source, Position, heard.Pan, 0, .1f);
        // Heard.Pitch is in octaves: 0 leaves the speed as it is, 1 doubles it and -1 halves it.
        alSourcef(source, Pitch, MathF.Pow(2, heard.Pitch));
    }

    void Stop(AudioSource played, uint source)
    {
        // The order matters: OpenAL refuses to change the buffer of a source that is playing.
        // Buffer 0 means none.
        alSourceStop(source);
        alSourcei(source, Buffer, 0);
        sources.Remove(played);
        spare.Push(source);
    }

    uint BufferOf(string clip, Func<string, Recording> file)
    {
        // Each clip is read and uploaded once, however many sources play it.
        if (buffers.TryGetValue(clip, out uint buffer)) return buffer;
        var recording = file(clip);
        alGenBuffers(1, &buffer);
        // The array is pinned only during the call, because OpenAL copies the samples. Their
        // length is in bytes.
        fixed (byte* samples = recording.Samples)
            alBufferData(buffer, recording.Channels == 2 ? Stereo16 : Mono16, samples, recording.Samples.Length, recording.Rate);
        return buffers[clip] = buffer;
    }

    /// <summary>The next moment: left and right by turns.</summary>
    public void Render(float[] into)
    {
        // OpenAL counts frames, each with a left and a right sample: an array of 1470 floats takes
        // 735 frames.
        fixed (float* samples = into) alcRenderSamplesSOFT(device, samples, into.Length / 2);
    }

    public void Dispose()
    {
        // A context can't be destroyed while it is current, and the device has to outlive its
        // context.
        alcMakeContextCurrent(0);
        alcDestroyContext(context);
        alcCloseDevice(device);
    }

    [LibraryImport(Library, StringMarshalling = StringMarshalling.Utf8)] private static partial IntPtr alcLoopbackOpenDeviceSOFT(string? name);
    [LibraryImport(Library)] private static partial IntPtr alcCreateContext(IntPtr device, int* wanted);
    /// <summary>
    /// OpenAL's booleans are one byte wide, hence byte.
    /// </summary>
    [LibraryImport(Library)] private static partial byte alcMakeContextCurrent(IntPtr context);
    [LibraryImport(Library)] private static partial void alcDestroyContext(IntPtr context);
    [LibraryImport(Library)] private static partial byte alcCloseDevice(IntPtr device);
    [LibraryImport(Library)] private static partial void alcRenderSamplesSOFT(IntPtr device, float* into, int count);
    [LibraryImport(Library)] private static partial void alGenSources(int count, uint* sources);
    [LibraryImport(Library)] private static partial void alGenBuffers(int count, uint* buffers);
    [LibraryImport(Library)] private static partial void alBufferData(uint buffer, int format, byte* data, int size, int rate);
    [LibraryImport(Library)] private static partial void alSourcei(uint source, int what, int value);
    [LibraryImport(Library)] private static partial void alSourcef(uint source, int what, float value);
    [LibraryImport(Library)] private static partial void alSource3f(uint source, int what, float x, float y, float z);
    [LibraryImport(Library)] private static partial void alSourcePlay(uint source);
    [LibraryImport(Library)] private static partial void alSourceStop(uint source);
}

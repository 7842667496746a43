using System.Runtime.CompilerServices;
using System.Runtime.InteropServices;

namespace Velmora.Screen.Sound;

/// <summary>
/// Mixes all sounds and plays them on a device, or into memory. If the device has been removed, all calls are ignored.
/// </summary>
public sealed unsafe partial class AudioDevice : IDisposable
{
    const string Library = "openal";

    // These have the library's names without its prefix: AL_GAIN, ALC_CONNECTED and so on.
    const int Connected = 0x313, Frequency = 0x1007, Channels = 0x1990, Type = 0x1991;
    const int Stereo = 0x1501, Float = 0x1406, Limiter = 0x199A, Mono16 = 0x1101, Stereo16 = 0x1103;
    const int Pitch = 0x1003, Position = 0x1004, Looping = 0x1007, Buffer = 0x1009, Gain = 0x100A, Second = 0x1024;
    const int DefaultChanged = 0x19D6, PlaybackDevice = 0x19D4;

    /// <summary>
    /// Number of times that the default device has changed. The system reports this to the whole process.
    /// </summary>
    static volatile int deviceChanges;

    readonly IntPtr device, context;
    readonly Stack<uint> freeVoices = [];
    readonly int initialChanges = deviceChanges;
    bool isClosed;

    AudioDevice(IntPtr device, int* attributes = null)
    {
        this.device = device;
        context = alcCreateContext(device, attributes);
    }

    /// <returns>null if the machine has no device at the moment. The search may take long.</returns>
    public static AudioDevice? OpenDefault()
    {
        try
        {
            WatchDefaultDevice();
            IntPtr device = alcOpenDevice(null);
            if (device != 0) return new(device);
            // The library has logged the reason. Later attempts must not log it again.
            if (OperatingSystem.IsLinux()) snd_lib_error_set_handler(&IgnoreError);
        }
        catch (TypeLoadException) { }                          // there is no sound library
        return null;
    }

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static void IgnoreError(byte* file, int line, byte* function, int number, byte* message) { }

    static void WatchDefaultDevice()
    {
        var setCallback = (delegate* unmanaged[Cdecl]<
            delegate* unmanaged[Cdecl]<int, int, IntPtr, int, byte*, IntPtr, void>, IntPtr, void>)
            alcGetProcAddress(0, "alcEventCallbackSOFT");
        var enable = (delegate* unmanaged[Cdecl]<int, int*, byte, byte>)alcGetProcAddress(0, "alcEventControlSOFT");
        if (setCallback == null || enable == null) return;
        int kind = DefaultChanged;
        setCallback(&OnChange, 0);
        enable(1, &kind, 1);
    }

    [UnmanagedCallersOnly(CallConvs = [typeof(CallConvCdecl)])]
    static void OnChange(int change, int deviceType, IntPtr device, int length, byte* message, IntPtr context)
    {
        if (deviceType == PlaybackDevice) deviceChanges++;
    }

    /// <summary>Creates an output that plays into memory as fast as it is read, without a limiter.</summary>
    public static AudioDevice CreateInMemory(int rate)
    {
        int* attributes = stackalloc int[] { Frequency, rate, Channels, Stereo, Type, Float, Limiter, 0, 0 };
        return new(alcLoopbackOpenDeviceSOFT(null), attributes);
    }

    /// <summary>Whether the device is connected, and the system's default device hasn't changed.</summary>
    public bool IsCurrentDevice
    {
        get
        {
            int isConnected = 0;
            if (!isClosed) alcGetIntegerv(device, Connected, 1, &isConnected);
            return isConnected != 0 && deviceChanges == initialChanges;
        }
    }

    /// <summary>
    /// Loads a sound into the device and returns its ID. Loading a song would delay a rendered frame, so this method
    /// can run on any thread.
    /// </summary>
    public uint LoadSound(DecodedSound recording)
    {
        alcSetThreadContext(context);
        uint sound;
        alGenBuffers(1, &sound);
        fixed (byte* samples = recording.Samples)
        {
            int format = recording.Channels == 2 ? Stereo16 : Mono16;
            alBufferData(sound, format, samples, recording.Samples.Length, recording.Rate);
        }
        alcSetThreadContext(0);
        return sound;
    }

    /// <param name="startPosition">position in the sound at which to start, in seconds</param>
    /// <returns>the ID of the voice while it plays; 0 if too many sounds are playing</returns>
    public uint Start(uint sound, in VoiceSettings settings, float startPosition = 0)
    {
        alcSetThreadContext(context);
        if (!freeVoices.TryPop(out uint voice)) alGenSources(1, &voice);
        if (voice == 0) return 0;
        alSourcei(voice, Buffer, (int)sound);
        alSourcei(voice, Looping, settings.Source.Loops ? 1 : 0);
        alSourcef(voice, Second, startPosition);
        Apply(voice, settings);
        alSourcePlay(voice);
        return voice;
    }

    public void UpdateVoice(uint voice, in VoiceSettings settings)
    {
        alcSetThreadContext(context);
        Apply(voice, settings);
    }

    // All sounds come from a half circle in front of the listener,
    // so that sounds at the side aren't louder than sounds in front.
    static void Apply(uint voice, in VoiceSettings settings)
    {
        alSourcef(voice, Gain, settings.Volume);
        alSource3f(voice, Position, settings.Pan, 0, -MathF.Sqrt(1 - settings.Pan * settings.Pan));
        alSourcef(voice, Pitch, MathF.Pow(2, settings.Pitch));
    }

    public void Stop(uint voice)
    {
        alcSetThreadContext(context);
        alSourceStop(voice);
        alSourcei(voice, Buffer, 0);
        freeVoices.Push(voice);
    }

    /// <summary>Renders the next samples into memory, left and right alternately.</summary>
    public void Render(float[] target)
    {
        fixed (float* samples = target) alcRenderSamplesSOFT(device, samples, target.Length / 2);
    }

    public void Dispose()
    {
        if (isClosed) return;
        isClosed = true;
        alcSetThreadContext(0);
        alcDestroyContext(context);
        alcCloseDevice(device);
    }

    [LibraryImport(Library, StringMarshalling = StringMarshalling.Utf8)]
    private static partial IntPtr alcOpenDevice(string? name);
    [LibraryImport(Library, StringMarshalling = StringMarshalling.Utf8)]
    private static partial IntPtr alcLoopbackOpenDeviceSOFT(string? name);
    [LibraryImport("libasound.so.2")]
    private static partial void snd_lib_error_set_handler(
        delegate* unmanaged[Cdecl]<byte*, int, byte*, int, byte*, void> handler);
    [LibraryImport(Library)] private static partial byte alcCloseDevice(IntPtr device);
    [LibraryImport(Library)] private static partial void alcGetIntegerv(IntPtr device, int name, int size, int* target);
    [LibraryImport(Library)] private static partial void alcRenderSamplesSOFT(IntPtr device, float* target, int count);
    [LibraryImport(Library, StringMarshalling = StringMarshalling.Utf8)]
    private static partial IntPtr alcGetProcAddress(IntPtr device, string name);
    [LibraryImport(Library)] private static partial IntPtr alcCreateContext(IntPtr device, int* attributes);
    [LibraryImport(Library)] private static partial void alcDestroyContext(IntPtr context);
    [LibraryImport(Library)] private static partial byte alcSetThreadContext(IntPtr context);
    [LibraryImport(Library)] private static partial void alGenBuffers(int count, uint* buffers);
    [LibraryImport(Library)]
    private static partial void alBufferData(uint buffer, int format, byte* data, int size, int rate);
    [LibraryImport(Library)] private static partial void alGenSources(int count, uint* sources);
    [LibraryImport(Library)] private static partial void alSourcei(uint source, int name, int value);
    [LibraryImport(Library)] private static partial void alSourcef(uint source, int name, float value);
    [LibraryImport(Library)] private static partial void alSource3f(uint source, int name, float x, float y, float z);
    [LibraryImport(Library)] private static partial void alSourcePlay(uint source);
    [LibraryImport(Library)] private static partial void alSourceStop(uint source);
}

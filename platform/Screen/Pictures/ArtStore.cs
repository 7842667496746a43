/*
 * Keeps parsed drawings on disk under a key made from their content, so nothing has to track which
 * file belongs to which version of an SVG. ArtFiles calls GetKey with the final text, tries Load,
 * and on null parses the SVG and passes the result to Save. Load and Save share one binary layout
 * without field names or lengths to skip by, so both must change together, in the same order.
 */
using System.Security.Cryptography;
using System.Text;
using SkiaSharp;

namespace Velmora.Screen.Pictures;

/// <summary>
/// Stores parsed drawings, each in a small file. Some files come with the program, others are written on
/// this machine. Losing them only makes the start slower, so this class ignores errors.
/// </summary>
sealed class ArtStore(string? folder)
{
    /// <summary>The flags of a part, as they are stored, and which of its optional fields follow.</summary>
    [Flags]
    enum PartFlags : byte { Hidden = 1, Flat = 2, Rect = 4, Slice = 8, Pivot = 16 }

    /// <summary>
    /// Ends every key. Raise it when the layout or the parsing changes: files with the old number
    /// are then no longer found, instead of being misread.
    /// </summary>
    const int Version = 1;

    static readonly string shippedFolder = Path.Combine(AppContext.BaseDirectory, "drawings");

    /// <summary>
    /// The initializer reads the constructor parameter, while the methods see this field.
    /// DoNotVerify gives the path even if the directory doesn't exist yet; Save creates it.
    /// </summary>
    readonly string folder = folder ?? Path.Combine(
        Environment.GetFolderPath(
            Environment.SpecialFolder.LocalApplicationData, Environment.SpecialFolderOption.DoNotVerify),
        "velmora", "drawings");

    /// <summary>
    /// The text must already have its colours replaced, so that each colour variant gets its own
    /// file. Twelve bytes of the hash give 24 hex digits, then "w" or "a" separates the two ways to
    /// read the same text, so a key ends in "w1" or "a1".
    /// </summary>
    public static string GetKey(string text, bool isOnePicture)
    {
        var hash = SHA256.HashData(Encoding.UTF8.GetBytes(text));
        return Convert.ToHexStringLower(hash.AsSpan(0, 12)) + (isOnePicture ? "w" : "a") + Version;
    }

    /// <summary>
    /// Looks only in the writable folder; drawings in shippedFolder don't count.
    /// </summary>
    public bool Has(string key) => File.Exists(Path.Combine(folder, key));

    /// <summary>
    /// Returns null if the file is absent or unreadable, which makes ArtFiles.Read parse the SVG.
    /// </summary>
    public Artwork? Load(string key)
    {
        var file = Path.Combine(shippedFolder, key);
        if (!File.Exists(file))
        {
            file = Path.Combine(folder, key);
            if (!File.Exists(file)) return null;
        }
        try
        {
            using var r = new BinaryReader(new MemoryStream(File.ReadAllBytes(file)));
            Vector2 ReadPoint() => new(r.ReadSingle(), r.ReadSingle());
            var size = ReadPoint();
            Vector2? ground = r.ReadBoolean() ? ReadPoint() : null;
            var notes = r.ReadString();
            var parts = new ArtworkPart[r.ReadInt32()];
            for (int i = 0; i < parts.Length; i++)
            {
                var id = r.ReadString();
                var flags = (PartFlags)r.ReadByte();
                var bounds = new Box(ReadPoint(), ReadPoint());
                // Optional fields take no bytes when their flag is unset, so testing the flags in
                // the order Save writes them keeps the reader aligned.
                Box? rect = flags.HasFlag(PartFlags.Rect) ? new(ReadPoint(), ReadPoint()) : null;
                Vector4? slice = flags.HasFlag(PartFlags.Slice)
                    ? new(ReadPoint(), r.ReadSingle(), r.ReadSingle())
                    : null;
                Vector2? pivot = flags.HasFlag(PartFlags.Pivot) ? ReadPoint() : null;
                using var data = SKData.CreateCopy(r.ReadBytes(r.ReadInt32()));
                // One picture that can't be restored rejects the whole drawing.
                if (SKPicture.Deserialize(data) is not { } picture) return null;
                parts[i] = new()
                {
                    Id = id,
                    Picture = picture,
                    Bounds = bounds,
                    IsHidden = flags.HasFlag(PartFlags.Hidden),
                    IsFlat = flags.HasFlag(PartFlags.Flat),
                    Rect = rect,
                    Slice = slice,
                    Pivot = pivot
                };
            }
            return new() { Size = size, Ground = ground, Notes = notes, Parts = parts };
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException or ArgumentException) { return null; }
    }

    public void Save(string key, Artwork artwork)
    {
        var bytes = new MemoryStream();
        using (var w = new BinaryWriter(bytes, Encoding.UTF8, true))
        {
            void WritePoint(Vector2 p) { w.Write(p.X); w.Write(p.Y); }
            WritePoint(artwork.Size);
            w.Write(artwork.Ground != null);
            if (artwork.Ground is { } ground) WritePoint(ground);
            w.Write(artwork.Notes);
            w.Write(artwork.Parts.Length);
            foreach (var p in artwork.Parts)
            {
                w.Write(p.Id);
                // A hidden part with a Rect and a Pivot gets 1 + 4 + 16 = 21.
                var flags = (p.IsHidden ? PartFlags.Hidden : 0)
                    | (p.IsFlat ? PartFlags.Flat : 0)
                    | (p.Rect != null ? PartFlags.Rect : 0)
                    | (p.Slice != null ? PartFlags.Slice : 0)
                    | (p.Pivot != null ? PartFlags.Pivot : 0);
                w.Write((byte)flags);
                WritePoint(p.Bounds.Position);
                WritePoint(p.Bounds.Size);
                if (p.Rect is { } r)
                {
                    WritePoint(r.Position);
                    WritePoint(r.Size);
                }
                if (p.Slice is { } s)
                {
                    WritePoint(new(s.X, s.Y));
                    WritePoint(new(s.Z, s.W));
                }
                if (p.Pivot is { } pivot) WritePoint(pivot);
                using var data = p.Picture.Serialize();
                w.Write((int)data.Size);
                w.Write(data.AsSpan());
            }
        }
        try
        {
            Directory.CreateDirectory(folder);
            // Process and thread in the name keep simultaneous writers apart. The move then puts
            // the complete file under its key, so Load doesn't meet a half-written one.
            var newFile = Path.Combine(folder, $"{key}.{Environment.ProcessId}.{Environment.CurrentManagedThreadId}");
            File.WriteAllBytes(newFile, bytes.ToArray());
            File.Move(newFile, Path.Combine(folder, key), true);
        }
        catch (Exception e) when (e is IOException or UnauthorizedAccessException) { }
    }
}

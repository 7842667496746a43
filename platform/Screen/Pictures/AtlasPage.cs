using System.Runtime.InteropServices;
using Microsoft.Xna.Framework.Graphics;

namespace Velmora.Screen.Pictures;

/// <summary>
/// One texture of the atlas. Its pictures are arranged on shelves, each for pictures of about the same height.
/// </summary>
sealed class AtlasPage(GraphicsDevice device, int width, int height)
{
    struct Shelf
    {
        public int Top, Height, Used;
    }

    readonly List<Shelf> shelves = [];
    int used;

    public Texture2D Texture { get; } = TextureMemory.New(device, width, height);
    public Vector4 Size { get; } = new(width, height, width, height);

    public void Clear()
    {
        shelves.Clear();
        used = 0;
    }

    /// <summary>
    /// Reserves room for a picture on the shelf that fits best, or on a new shelf. Returns false if the page is full.
    /// </summary>
    /// <param name="isTight">whether a low picture may use a high shelf, because the page is nearly full</param>
    public bool Reserve(int wide, int high, bool isTight, out (int X, int Y) corner)
    {
        int best = -1;
        for (int i = 0; i < shelves.Count; i++)
        {
            var shelf = shelves[i];
            if (shelf.Height < high || shelf.Used + wide > width) continue;
            if (!isTight && shelf.Height > high + high / 4 + 2) continue;
            if (best < 0 || shelf.Height < shelves[best].Height) best = i;
        }
        if (best < 0 && wide <= width && used + high <= height)
        {
            // Make the shelf slightly higher, so that slightly higher pictures fit, too.
            int shelfHeight = Math.Min(high + high / 8, height - used);
            shelves.Add(new() { Top = used, Height = shelfHeight });
            used += shelfHeight;
            best = shelves.Count - 1;
        }
        corner = default;
        if (best < 0) return false;
        ref var chosenShelf = ref CollectionsMarshal.AsSpan(shelves)[best];
        corner = (chosenShelf.Used, chosenShelf.Top);
        chosenShelf.Used += wide;
        return true;
    }
}

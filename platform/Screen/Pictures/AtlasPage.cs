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
        public int Top, Height, UsedWidth;
    }

    readonly List<Shelf> shelves = [];
    int usedHeight;

    public Texture2D Texture { get; } = TextureMemory.CreateTexture(device, width, height);

    /// <summary>Width and height, twice, to divide the four edges of an area by it.</summary>
    public Vector4 Size { get; } = new(width, height, width, height);

    public void Clear()
    {
        shelves.Clear();
        usedHeight = 0;
    }

    /// <summary>
    /// Reserves room for a picture on the shelf that fits best, or on a new shelf. Returns false if the page is full.
    /// </summary>
    /// <param name="isTight">whether a low picture may use a high shelf, because the page is nearly full</param>
    public bool Reserve(int pictureWidth, int pictureHeight, bool isTight, out (int X, int Y) corner)
    {
        int best = -1;
        for (int i = 0; i < shelves.Count; i++)
        {
            var shelf = shelves[i];
            if (shelf.Height < pictureHeight || shelf.UsedWidth + pictureWidth > width) continue;
            if (!isTight && shelf.Height > pictureHeight + pictureHeight / 4 + 2) continue;
            if (best < 0 || shelf.Height < shelves[best].Height) best = i;
        }
        if (best < 0 && pictureWidth <= width && usedHeight + pictureHeight <= height)
        {
            // Make the shelf slightly higher, so that slightly higher pictures fit, too.
            int shelfHeight = Math.Min(pictureHeight + pictureHeight / 8, height - usedHeight);
            shelves.Add(new() { Top = usedHeight, Height = shelfHeight });
            usedHeight += shelfHeight;
            best = shelves.Count - 1;
        }
        corner = default;
        if (best < 0) return false;
        ref var chosenShelf = ref CollectionsMarshal.AsSpan(shelves)[best];
        corner = (chosenShelf.UsedWidth, chosenShelf.Top);
        chosenShelf.UsedWidth += pictureWidth;
        return true;
    }
}

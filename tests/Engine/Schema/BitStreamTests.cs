/*
 * Checks that messages survive writing and reading, that malformed data raise
 * InvalidDataException, and that QString64 keeps to its capacity. The messages are a ToyPlayer and
 * a private list type; both describe their fields in a single Serialize method that serves both
 * directions.
 */
using Velmora.Engine.Tests.Toy;

namespace Velmora.Engine.Tests.Schema;

public class BitStreamTests
{
    [Fact]
    public void BitStream_reads_what_it_has_written_including_null_texts()
    {
        foreach (string? name in (string?[])["喵", "", null])
        {
            byte[] written = BitStream.Write(new ToyPlayer { Name = name, Strength = -7 });
            // The copy starts with another name, so reading null or an empty text must overwrite
            // it.
            var copy = BitStream.Read(new ToyPlayer { Name = "old" }, written);
            Assert.Equal((name, -7), (copy.Name, copy.Strength));
        }
    }

    [Fact]
    public void BitStream_rejects_data_that_are_too_long_or_end_too_early()
    {
        Assert.Throws<InvalidDataException>(() => BitStream.Write(new ToyPlayer { Name = new('x', 9000) }));
        byte[] written = BitStream.Write(new ToyPlayer { Name = "cat" });
        // Four bytes are less than the message needs, so reading runs out of data.
        Assert.Throws<InvalidDataException>(() => BitStream.Read(new ToyPlayer(), written.AsSpan(0, 4)));
        byte[] negativeCount = BitStream.Write(new ToyPlayer { Strength = -1 });
        Assert.Throws<InvalidDataException>(() => BitStream.Read(new AssetRefList(), negativeCount));
    }

    sealed class AssetRefList : INetworkMessage
    {
        public AssetRef<Asset>[] List = [];

        public void Serialize(BitStream stream) => stream.Serialize(ref List);
    }

    [Theory]
    [InlineData(31, true)]
    [InlineData(32, false)]
    public void QString64_holds_31_characters_and_truncates_longer_texts_only_on_request(int length, bool fits)
    {
        string text = new('a', length);
        if (fits) Assert.Equal(text, new QString64(text).ToString());
        else Assert.Contains("String is too long", Assert.Throws<ArgumentException>(() => new QString64(text)).Message);
        // The emoji takes two UTF-16 units, making 32 in total. Cutting at 31 would split it, so
        // the whole emoji is dropped and 30 letters remain.
        Assert.Equal(new string('a', 30), QString64.Truncate(new string('a', 30) + "🐈").ToString());
        Assert.Equal("", QString64.Truncate(null).ToString());
    }
}

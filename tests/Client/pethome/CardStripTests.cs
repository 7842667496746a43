using Velmora.Client.PetHome;

namespace Velmora.Client.Tests.PetHome;

public sealed class CardStripTests
{
    /// <summary>The length of a picture in seconds, and whether one of five seconds comes while the cards slow down.</summary>
    [Theory]
    [InlineData(1 / 60f, false)]
    [InlineData(1 / 60f, true)]
    [InlineData(.1f, false)]
    [InlineData(5, false)]
    public void One_card_comes_to_rest_in_the_middle(float picture, bool stutters)
    {
        for (int seed = 0; seed < 100; seed++)
        {
            var strip = new CardStrip(new bool[5], new(seed));
            strip.Open();
            for (int i = 0; i < seed; i++) strip.Update(picture);
            Assert.True(strip.IsScrolling);
            for (int i = 0; !strip.IsAtRest; i++)
            {
                strip.Stop();
                strip.Update(stutters && i == 30 + seed % 60 ? 5 : picture);
                for (int card = 0; card < CardStrip.cardCount; card++) Assert.InRange(strip.PlaceOf(card), -5.01f * CardStrip.Pitch, 5.01f * CardStrip.Pitch);
                Assert.True(i < 1000);
            }
            Assert.InRange(strip.PlaceOf(strip.targetCardIndex), -.5f, .5f);
        }
    }
}

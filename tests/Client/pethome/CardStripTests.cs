/*
 * Opens a card strip with 100 different seeds and runs it frame by frame to rest, checking that
 * its target card ends within half a unit of the frame's middle. The seed also sets how many
 * frames pass before the first stop, so seed 0 stops a strip that has not been updated yet.
 */
using Velmora.Client.PetHome;

namespace Velmora.Client.Tests.PetHome;

public sealed class CardStripTests
{
    /// <param name="frameTime">seconds per rendered frame</param>
    /// <param name="stutters">whether a single frame takes five seconds while the cards slow down</param>
    [Theory]
    [InlineData(1 / 60f, false)]
    [InlineData(1 / 60f, true)]
    [InlineData(.1f, false)]
    [InlineData(5, false)]
    public void Card_strip_stops_with_a_card_in_the_middle_at_any_frame_rate(float frameTime, bool stutters)
    {
        for (int seed = 0; seed < 100; seed++)
        {
            var strip = new CardStrip(new bool[5], new(seed));
            strip.Open();
            for (int i = 0; i < seed; i++) strip.Update(frameTime);
            Assert.True(strip.IsScrolling);
            for (int i = 0; !strip.IsAtRest; i++)
            {
                strip.Stop();
                // With stutters, one frame between i = 30 and i = 89 takes five seconds, at a
                // place that shifts with the seed.
                strip.Update(stutters && i == 30 + seed % 60 ? 5 : frameTime);
                for (int card = 0; card < CardStrip.cardCount; card++)
                    Assert.InRange(strip.GetOffsetFromFrame(card), -5.01f * CardStrip.Pitch, 5.01f * CardStrip.Pitch);
                Assert.True(i < 1000);
            }
            Assert.InRange(strip.GetOffsetFromFrame(strip.targetCardIndex), -.5f, .5f);
        }
    }
}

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
    public void Pays_once_what_comes_to_rest_in_the_middle(float picture, bool stutters)
    {
        for (int seed = 0; seed < 100; seed++)
        {
            var info = PetInfo.NewHome;
            var strip = new CardStrip(new(info, static () => 1_800_000_000, new Random(seed)), static () => 2, new bool[5]);
            strip.Open();
            for (int i = 0; i < seed; i++) strip.Update(picture);
            Assert.Equal((40, 0, 500), (info.diamond, info.goldfish, info.silverfish));
            for (int i = 0; !strip.IsAtRest; i++)
            {
                strip.OnClick();
                strip.Update(stutters && i == 30 + seed % 60 ? 5 : picture);
                for (int card = 0; card < CardStrip.cardCount; card++) Assert.InRange(strip.PlaceOf(card), -5.01f * CardStrip.Pitch, 5.01f * CardStrip.Pitch);
                Assert.True(i < 1000);
            }
            Assert.InRange(strip.PlaceOf(strip.targetCardIndex), -.5f, .5f);
            long won = info.diamond - 40 + info.goldfish + info.silverfish - 500;
            strip.OnClick();
            strip.Update(1);
            Assert.Equal((strip.Prize.Amount, won), (won, info.diamond - 40 + info.goldfish + info.silverfish - 500));
            Assert.True(won >= 10);
        }
    }
}

using System.Globalization;
using Velmora.Client.PetHome;

namespace Velmora.Client.Tests.PetHome;

public sealed class CardDiceManagerTests : IDisposable
{
    const float Picture = 1 / 30f;

    readonly TestScene test = new();
    readonly CardDiceManager board;

    public CardDiceManagerTests()
    {
        UserManager.Instance.petInfo = PetInfo.NewHome;
        UserManager.Instance.CurrentDicePosition = 0;
        board = Panel.Of<CardDiceManager>(test.Scene);
        board.Open();
        test.Run(.5f, Picture);
    }

    static PetInfo Info => UserManager.Instance.petInfo;

    Widget this[string id] => board.Widgets.Find<Widget>(id);

    public void Dispose() => test.Dispose();

    void Hold(float seconds)
    {
        test.App.Stage.Lay();
        test.App.Stage.Pointer(0, Phase.Down, this["diceButton"].Place.Middle);
        test.Run(seconds, Picture);
        test.App.Stage.Pointer(0, Phase.Up, this["diceButton"].Place.Middle);
    }

    /// <summary>What the cards say is what the player gets, also by a strip that he stops, and while the game stumbles.</summary>
    [Fact]
    public void A_long_press_rolls_on_and_the_printed_prizes_are_all_that_comes()
    {
        (Info.diamond, Info.goldfish) = (300, 10_000);
        long diamonds = 300, goldfish = 10_000, silverfish = 500;
        int rolls = 0, strips = 0;
        board.OnCompleteDraw = () =>
        {
            if (this["sliderCardView"] is { IsShown: true, Alpha: 1 })
            {
                strips++;
                Count(this["strip"].Kids[^1]);                         // it has come forward
                return;
            }
            (rolls, diamonds) = (rolls + 1, diamonds - 1);
            Count(this["card"]);
        };
        Hold(.6f);
        for (int i = 1; rolls < 200 || this["sliderCardView"].Visible; i++)
        {
            Assert.True(i < 40_000, "it stands still");
            test.App.Update(i % 500 == 0 ? 5 : Picture);
            if (this["stopHint"].IsShown) test.App.Stage.Tap("sliderCardView");
            if (rolls == 200 && this["rollHint"].Text == "点按停止" && !this["sliderCardView"].IsShown) test.App.Stage.Tap("diceButton");
        }
        test.Run(2, Picture);
        Assert.True(strips > 0);
        Assert.Equal((diamonds, goldfish, silverfish), (Info.diamond, Info.goldfish, Info.silverfish));

        void Count(Node card)
        {
            string said = card.Find<Widget>("fishFloatNum").Text;
            if (said == "") return;
            long amount = (long)Math.Round(double.Parse(said.TrimEnd('K'), NumberStyles.Float, CultureInfo.InvariantCulture) * (said.EndsWith('K') ? 1000 : 1));
            if (card.Find("diamondImage").Visible) diamonds += amount;
            else if (card.Find("silverFishImage").Visible) silverfish += amount;
            else goldfish = Math.Max(goldfish + amount, 0);
        }
    }

    [Fact]
    public void The_finger_that_ends_the_rolling_ends_it_at_once_and_does_nothing_else()
    {
        Info.diamond = 300;
        Hold(.6f);
        int place = UserManager.Instance.CurrentDicePosition;
        Assert.NotEqual(0, place);
        Hold(3);
        test.Run(2, Picture);
        Assert.Equal((place, "长按自动"), (UserManager.Instance.CurrentDicePosition, this["rollHint"].Text));
    }

    [Fact]
    public void Who_has_too_little_plays_for_less_and_then_not_at_all()
    {
        (Info.diamond, UserManager.Instance.DiceMultiple) = (3, 5);
        Hold(.6f);
        for (int i = 0; i < 2000 && this["rollHint"].Text != "长按自动"; i++)
        {
            test.App.Update(Picture);
            if (this["sliderCardView"].IsShown) test.App.Stage.Tap("sliderCardView");
            if (Info.diamond > 3) Info.diamond = 0;
        }
        Assert.Equal((0, 1, "钻石不足", true), (Info.diamond, UserManager.Instance.DiceMultiple, this["hintText"].Text, this["multipleButton"].Enabled));
        test.Run(1, Picture);
        test.App.Stage.Tap("diceButton");
        Assert.Equal(0, Info.diamond);
    }

    [Fact]
    public void A_strip_that_was_left_goes_on_and_pays_once()
    {
        UserManager.Instance.CurrentDicePosition = 5;
        for (int i = 0; !this["sliderCardView"].IsShown; i++)
        {
            Assert.True(i < 5000);
            (Info.diamond, UserManager.Instance.CurrentDicePosition) = (40, 5);
            test.App.Stage.Tap("diceButton");
            test.Run(1.3f, Picture);
        }
        var before = (Info.goldfish, Info.silverfish, Info.diamond);
        test.App.Stage.Tap("sliderCardView");
        for (int i = 0; i < 40; i++)
        {
            test.Run(.2f, Picture);
            board.Close();
            test.Run(.5f, Picture);
            board.Open();
            test.Run(.1f, Picture);
            if (before != (Info.goldfish, Info.silverfish, Info.diamond)) break;
        }
        var after = (Info.goldfish, Info.silverfish, Info.diamond);
        Assert.NotEqual(before, after);
        for (int i = 0; i < 20; i++)
        {
            board.SetActive();
            test.Run(.5f, Picture);
            if (this["sliderCardView"].IsShown) test.App.Stage.Tap("sliderCardView");
        }
        Assert.Equal(after, (Info.goldfish, Info.silverfish, Info.diamond));
        Assert.False(this["sliderCardView"].Visible);
    }
}

using System.Globalization;
using Velmora.Client.PetHome;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.PetHome;

[Trait("Needs", "server")]
public sealed class CardDiceManagerTests
{
    static UserManager Player => UserManager.Instance;
    static PetInfo Info => Player.petInfo;

    /// <summary>The board as a player sees it who has so many diamonds.</summary>
    sealed class Board
    {
        readonly Device device;
        readonly CardDiceManager board;

        Board(Device device) => (this.device, board) = (device, Panel.Of<CardDiceManager>(device.Screen.Scene));

        public static async Task<Board> Open(Device device, Fields has)
        {
            await device.Have(PetInfo.Class, has);
            var opened = new Board(device);
            opened.board.Open();
            device.Screen.Run(.5f, .05f);
            return opened;
        }

        public Widget this[string id] => board.Widgets.Find<Widget>(id);

        public Action? Rolled { set => board.OnCompleteDraw = value; }

        public void Turn() => board.SetActive();

        public void Hold(float seconds)
        {
            var stage = device.Screen.App.Stage;
            stage.Lay();
            stage.Pointer(0, Phase.Down, this["diceButton"].Place.Middle);
            device.Screen.Run(seconds, .05f);
            stage.Pointer(0, Phase.Up, this["diceButton"].Place.Middle);
        }

        /// <summary>Stops each strip on the way.</summary>
        public Task Until(Func<bool> happened) => device.Until(() =>
        {
            if (this["stopHint"].IsShown) device.Tap("sliderCardView");
            return happened();
        });
    }

    /// <summary>What the cards say is what the player gets, also over a bad line.</summary>
    [Fact]
    public void A_long_press_rolls_on_and_the_printed_prizes_are_all_that_comes() => Device.Play(async device =>
    {
        const int Rolls = 15;
        var board = await Board.Open(device, new() { ["diamond"] = 300, ["goldfish"] = 10_000 });
        long diamonds = 300, goldfish = 10_000, silverfish = 500;
        int rolls = 0;
        board.Rolled = () =>
        {
            if (board["sliderCardView"] is { IsShown: true, Alpha: 1 })
            {
                Count(board["strip"].Kids[^1]);                            // it has come forward
                return;
            }
            (rolls, diamonds) = (rolls + 1, diamonds - 1);
            Count(board["card"]);
            if (rolls == Rolls) device.Tap("diceButton");
        };
        board.Hold(.6f);
        await board.Until(() => rolls == Rolls && !board["sliderCardView"].Visible && Info.draw == 0);
        device.Screen.Run(2, .05f);
        Assert.Equal((Rolls, "长按自动"), (rolls, board["rollHint"].Text));
        Assert.Equal((diamonds, goldfish, silverfish), (Info.diamond, Info.goldfish, Info.silverfish));

        void Count(Node card)
        {
            string said = card.Find<Widget>("fishFloatNum").Text;
            if (said == "") return;
            long amount = (long)Math.Round(double.Parse(said.TrimEnd('K'), NumberStyles.Float, CultureInfo.InvariantCulture) * (said.EndsWith('K') ? 1000 : 1));
            if (card.Find("diamondImage").Visible) diamonds += amount;
            else if (card.Find("silverFishImage").Visible) silverfish += amount;
            else goldfish += amount;
        }
    }, isBadRoad: true);

    [Fact]
    public void The_finger_that_ends_the_rolling_ends_it_at_once_and_does_nothing_else() => Device.Play(async device =>
    {
        var board = await Board.Open(device, new() { ["diamond"] = 300 });
        board.Hold(.6f);
        await device.Until(static () => Info.dicePosition != 0);
        int place = Info.dicePosition, asked = device.Asked;
        board.Hold(3);
        device.Screen.Run(2, .05f);
        Assert.Equal((place, asked, "长按自动"), (Info.dicePosition, device.Asked, board["rollHint"].Text));
    });

    [Fact]
    public void Who_has_too_little_plays_for_less_and_then_not_at_all() => Device.Play(async device =>
    {
        var board = await Board.Open(device, new() { ["diamond"] = 2 });
        Player.DiceMultiple = 5;
        board.Hold(.6f);
        await board.Until(() => board["rollHint"].Text == "长按自动");
        Assert.Equal((0, 1, "钻石不足", true), (Info.diamond, Player.DiceMultiple, board["hintText"].Text, board["multipleButton"].Enabled));
    });

    /// <summary>His game has ended before he could stop it, or he just looks elsewhere.</summary>
    [Fact]
    public void A_card_that_waits_is_drawn_once_whenever_he_comes_back() => Device.Play(async device =>
    {
        var board = await Board.Open(device, new() { ["draw"] = 2 });
        Assert.True(board["stopHint"].IsShown);
        var before = (Info.goldfish, Info.silverfish, Info.diamond);
        device.IsDeafTo = nameof(DrawCard);
        device.Tap("sliderCardView");
        await device.Until(() => board["stopHint"].IsShown);             // nobody has heard him: he can tap again
        Assert.Equal((before, 2), ((Info.goldfish, Info.silverfish, Info.diamond), Info.draw));
        device.IsDeafTo = null;
        await board.Until(static () => Info.draw == 0);
        var after = (Info.goldfish, Info.silverfish, Info.diamond);
        Assert.NotEqual(before, after);
        for (int i = 0; i < 10; i++)
        {
            board.Turn();
            device.Screen.Run(.5f, .05f);
        }
        await board.Until(() => !board["sliderCardView"].Visible);
        Assert.Equal(after, (Info.goldfish, Info.silverfish, Info.diamond));
    });

    /// <summary>While one strip fades he can roll already, and the next one stays: that roll he has made with another device.</summary>
    [Fact]
    public void A_strip_that_leaves_is_in_nobodys_way() => Device.Play(async device =>
    {
        var board = await Board.Open(device, new() { ["draw"] = 1, ["diamond"] = 300 });
        bool IsLeaving() => board["sliderCardView"] is { IsShown: true, Alpha: < 1 };
        await board.Until(IsLeaving);
        await device.Have(PetInfo.Class, new() { ["draw"] = 1 });
        foreach (float seconds in (float[])[.05f, 1])
        {
            board.Turn();
            device.Screen.Run(seconds, .05f);
        }
        Assert.True(board["stopHint"].IsShown);
        await board.Until(IsLeaving);
        device.Tap("diceButton");
        await device.Until(static () => Info.diamond != 300);
    });

    [Fact]
    public void A_board_that_has_changed_elsewhere_is_shown_as_it_is() => Device.Play(async device =>
    {
        var board = await Board.Open(device, []);
        await device.Server.Give(Player.ObjectId, (PetInfo home) => home.dicePosition = 7);        // he has rolled with another device
        var start = board["marker"].At;
        device.Tap("diceButton");
        await device.Until(() => board["marker"].At != start);
        Assert.Equal(7, Info.dicePosition);
        device.Screen.Run(.5f, .05f);
        Assert.Equal(40, Info.diamond);
        device.Tap("diceButton");
        await device.Until(static () => Info.dicePosition != 7);
        Assert.True(Info.diamond is 39 or 41);
    });
}

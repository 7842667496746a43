/*
 * Plays the dice board of the pet home against a server and compares the balances, position and
 * pending draws in Info with what the board shows. Each test runs inside TestDevice.Play, gives
 * the player a known state, and opens the panel through BoardTester, which then holds the dice
 * button, stops card strips and reads widgets by id. Lost requests and rolls from another device
 * are simulated through the Disruption of the device. Responses take time, so the tests wait for
 * conditions before they compare values.
 */
using System.Globalization;
using Velmora.Client.PetHome;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.PetHome;

[Trait("Needs", "server")]
public sealed class CardDiceManagerTests
{
    /// <summary>
    /// Both properties look the object up at each use, so a test sees the current data even if it
    /// is replaced while the test runs.
    /// </summary>
    static UserManager Player => UserManager.Instance;
    static PetInfo Info => Player.petInfo;

    /// <summary>The open dice board of a player.</summary>
    sealed class BoardTester
    {
        readonly TestDevice device;
        readonly CardDiceManager panel;

        BoardTester(TestDevice device)
        {
            this.device = device;
            panel = Panel.GetOrCreate<CardDiceManager>(device.Screen.Scene);
        }

        /// <summary>
        /// A factory, because the player's data must be awaited before the panel opens and reads
        /// it. The half second afterwards lets the board finish opening.
        /// </summary>
        public static async Task<BoardTester> Open(TestDevice device, Fields petHome)
        {
            await device.GivePlayer(PetInfo.Class, petHome);
            var board = new BoardTester(device);
            board.panel.Open();
            device.Screen.Run(.5f, .05f);
            return board;
        }

        public Widget this[string id] => panel.Widgets.Find<Widget>(id);

        /// <summary>
        /// Replaces the previous callback instead of adding another one.
        /// </summary>
        public Action? RollCompleted { set => panel.OnCompleteDraw = value; }

        public void Refresh() => panel.SetActive();

        /// <summary>
        /// Updates the layout first, so that the finger lands on the button's current place. The
        /// tests hold it for .6 s to start automatic rolls.
        /// </summary>
        public void HoldDice(float seconds)
        {
            var stage = device.Screen.App.Stage;
            stage.UpdateLayout();
            stage.HandlePointer(0, TouchPhase.Down, this["diceButton"].Bounds.Middle);
            device.Screen.Run(seconds, .05f);
            stage.HandlePointer(0, TouchPhase.Up, this["diceButton"].Bounds.Middle);
        }

        /// <summary>Waits for a condition, and stops each strip of cards that appears.</summary>
        public Task Until(Func<bool> condition) => device.Until(() =>
        {
            if (this["stopHint"].IsShown) device.Tap("sliderCardView");
            return condition();
        });
    }

    /// <summary>Players get exactly what the cards say, even if responses are lost.</summary>
    [Fact]
    public void Long_press_keeps_rolling_dice_and_pays_exactly_what_the_cards_say() => TestDevice.Play(async device =>
    {
        // The callback stops the automatic rolls at this count, and the final comparison shows
        // that none came after it.
        const int MaxRolls = 15;
        var board = await BoardTester.Open(device, new() { ["diamond"] = 300, ["goldfish"] = 10_000 });
        // The test's own accounts, changed only by what the cards show. The 500 silverfish aren't
        // set above, so they have to be what a player starts with.
        long diamonds = 300, goldfish = 10_000, silverfish = 500;
        int rollCount = 0;
        board.RollCompleted = () =>
        {
            // The callback runs for dice rolls and for strips of cards. A fully visible strip
            // means that its drawn card is being paid, which costs no diamond and isn't a roll. A
            // strip that is fading out has an Alpha below 1, so a roll completed meanwhile is
            // still counted as a roll.
            if (board["sliderCardView"] is { IsShown: true, Alpha: 1 })
            {
                Count(board["strip"].Children[^1]);                        // the drawn card has been moved to the front
                return;
            }
            rollCount++;
            diamonds--;
            Count(board["card"]);
            if (rollCount == MaxRolls) device.Tap("diceButton");
        };
        board.HoldDice(.6f);
        // Waits for the last strip and its pending draw too, because their rewards belong to the
        // sums.
        await board.Until(() => rollCount == MaxRolls && !board["sliderCardView"].Visible && Info.draw == 0);
        device.Screen.Run(2, .05f);
        Assert.Equal((MaxRolls, "长按自动"), (rollCount, board["rollHint"].Text));
        Assert.Equal((diamonds, goldfish, silverfish), (Info.diamond, Info.goldfish, Info.silverfish));

        // Adds the amount on a card to the matching account: "1.5K" becomes 1.5 * 1000 = 1500.
        // Rounding removes floating-point errors. A card without a number pays nothing, and one
        // with neither a diamond nor a silver fish pays goldfish.
        void Count(Node card)
        {
            string text = card.Find<Widget>("fishFloatNum").Text;
            if (text == "") return;
            double number = double.Parse(text.TrimEnd('K'), NumberStyles.Float, CultureInfo.InvariantCulture);
            long amount = (long)Math.Round(number * (text.EndsWith('K') ? 1000 : 1));
            if (card.Find("diamondImage").Visible) diamonds += amount;
            else if (card.Find("silverFishImage").Visible) silverfish += amount;
            else goldfish += amount;
        }
    }, isNetworkBad: true);

    [Fact]
    public void Touch_stops_automatic_dice_rolls_at_once_and_does_nothing_else() => TestDevice.Play(async device =>
    {
        var board = await BoardTester.Open(device, new() { ["diamond"] = 300 });
        board.HoldDice(.6f);
        await device.Until(static () => Info.dicePosition != 0);
        int place = Info.dicePosition;
        int requestCount = device.RequestCount;
        // Held for 3 seconds, longer than it takes to start automatic rolls, so this touch must
        // only stop them and not start new ones.
        board.HoldDice(3);
        device.Screen.Run(2, .05f);
        // The unchanged request count shows that no further roll was even sent, not just that none
        // was displayed.
        Assert.Equal((place, requestCount), (Info.dicePosition, device.RequestCount));
        Assert.Equal("长按自动", board["rollHint"].Text);
    });

    [Fact]
    public void Automatic_dice_rolls_lower_the_stake_and_stop_when_the_diamonds_run_out() =>
        TestDevice.Play(async device =>
    {
        var board = await BoardTester.Open(device, new() { ["diamond"] = 2 });
        // A stake of 5 is more than the 2 diamonds can pay, so the board has to lower it to go on
        // rolling.
        Player.DiceMultiple = 5;
        board.HoldDice(.6f);
        await board.Until(() => board["rollHint"].Text == "长按自动");
        // Both diamonds are spent, and the stake ends at 1, not 0, although nothing is left.
        Assert.Equal((0, 1), (Info.diamond, Player.DiceMultiple));
        Assert.Equal("钻石不足", board["hintText"].Text);
        Assert.True(board["multipleButton"].Enabled);
    });

    /// <summary>
    /// The client has exited before the player could stop the strip, or the player has only closed the board.
    /// </summary>
    [Fact]
    public void Pending_card_is_drawn_exactly_once_when_the_player_comes_back() => TestDevice.Play(async device =>
    {
        var board = await BoardTester.Open(device, new() { ["draw"] = 2 });
        Assert.True(board["stopHint"].IsShown);
        var oldBalances = (Info.goldfish, Info.silverfish, Info.diamond);
        // Loses every request to draw until the disruption is removed.
        device.Disruption = Disruption.Lose(nameof(DrawCard), times: int.MaxValue);
        device.Tap("sliderCardView");
        await device.Until(() => board["stopHint"].IsShown);        // the request was lost, so the player can tap again
        // A lost request must change neither the balances nor the two pending draws.
        Assert.Equal((oldBalances, 2), ((Info.goldfish, Info.silverfish, Info.diamond), Info.draw));
        device.Disruption = null;
        await board.Until(static () => Info.draw == 0);
        var newBalances = (Info.goldfish, Info.silverfish, Info.diamond);
        Assert.NotEqual(oldBalances, newBalances);
        // Ten more refreshes must not pay again for cards that have already been drawn.
        for (int i = 0; i < 10; i++)
        {
            board.Refresh();
            device.Screen.Run(.5f, .05f);
        }
        await board.Until(() => !board["sliderCardView"].Visible);
        Assert.Equal(newBalances, (Info.goldfish, Info.silverfish, Info.diamond));
    });

    /// <summary>
    /// While a strip of cards fades out, the player can already roll. The next strip, from a roll on another device,
    /// must stay visible.
    /// </summary>
    [Fact]
    public void Card_strip_that_fades_out_blocks_neither_dice_nor_the_next_strip() => TestDevice.Play(async device =>
    {
        var board = await BoardTester.Open(device, new() { ["draw"] = 1, ["diamond"] = 300 });
        // The old strip must still be fading when the next draw arrives; the two refreshes below
        // then hit the middle of the fade.
        await board.Until(IsFadingOut);
        await device.GivePlayer(PetInfo.Class, new() { ["draw"] = 1 });
        board.Refresh();
        device.Screen.Run(.05f, .05f);
        board.Refresh();
        // Runs on well past the refreshes, so a leftover fade of the old strip would have hidden
        // the new one by now.
        device.Screen.Run(1, .05f);
        Assert.True(board["stopHint"].IsShown);
        await board.Until(IsFadingOut);
        // Taps the dice while the strip is still fading; a changed diamond balance shows that the
        // roll got through.
        device.Tap("diceButton");
        await device.Until(static () => Info.diamond != 300);

        bool IsFadingOut() => board["sliderCardView"] is { IsShown: true, Alpha: < 1 };
    });

    [Fact]
    public void Dice_board_shows_a_roll_from_another_device() => TestDevice.Play(async device =>
    {
        var board = await BoardTester.Open(device, []);
        // The player rolls the dice on another device at the same moment.
        device.Disruption = new(nameof(RollDice), times: 1)
        {
            BeforeRequest = _ => device.Server.ChangeRow(Player.ObjectId, (PetInfo home) => home.dicePosition = 7)
        };
        // Remembered before the tap, so that any move of the marker can be noticed. Just before
        // the first roll request, the server's position is set to 7, and the board must show that
        // one.
        var start = board["marker"].Position;
        device.Tap("diceButton");
        await device.Until(() => board["marker"].Position != start);
        Assert.Equal(7, Info.dicePosition);
        device.Screen.Run(.5f, .05f);
        Assert.Equal(40, Info.diamond);
        // The disruption applied to one request only, so this roll starts normally from position
        // 7.
        device.Tap("diceButton");
        await device.Until(static () => Info.dicePosition != 7);
        // The roll costs one diamond, 40 - 1 = 39; a card that pays two diamonds makes it 41.
        Assert.True(Info.diamond is 39 or 41);
    });
}

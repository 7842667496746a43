/*
 * Checks the dice board of the pet home: its payouts, the limits of its balances, the requests it
 * refuses and the order of its stakes. A test applies RollDice and, after a roll of kind
 * RandomDraw, DrawCard. Home reads the resulting row, and SetHome replaces it. The rolls vary, so
 * the tests repeat them and check rules that hold for any outcome.
 */
using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Rules.Tests;

public sealed class DiceBoardTests
{
    readonly TestActionContext player = new() { [PetInfo.Class] = new { } };

    PetInfo Home => player.Get<PetInfo>();

    /// <summary>
    /// Carries over the position and the cats, so that the piece walks on between rounds. Fields
    /// that are not set here return to their defaults.
    /// </summary>
    void SetHome(int diamonds, int goldfish = 0, int silverfish = 0, int homeLevel = 0) =>
        player[PetInfo.Class] = new PetInfo
        {
            diamond = diamonds, goldfish = goldfish, silverfish = silverfish, homeLevel = homeLevel,
            dicePosition = Home.dicePosition, petCatInfos = Home.petCatInfos
        };

    [Fact]
    public void Dice_board_pays_the_amounts_that_it_reports()
    {
        // 400 rolls at 2 diamonds cost 800, so the stakes never run out.
        SetHome(2000, goldfish: 100_000);
        var diamonds = 2000L;
        var goldfish = 100_000L;
        var silverfish = 0L;
        var kinds = new HashSet<CardRarityEnum>();
        for (int i = 0; i < 400; i++)
        {
            int startPosition = Home.dicePosition;
            var roll = player.Apply(new RollDice(startPosition, 2));
            // The board has 20 squares and wraps around: a die of 5 leads from 18 to 3.
            Assert.Equal((startPosition + roll.Die) % 20, roll.Position);
            diamonds -= 2;
            AddAmount(roll.Kind, roll.Amount);
            if (roll.Kind != RandomDraw) continue;
            // The player must draw the card before rolling again.
            Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new RollDice(roll.Position, 2)));
            var card = player.Apply(new DrawCard(new bool[5]));
            Assert.True(card.Amount >= 10);
            AddAmount(card.Kind, card.Amount);
            Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new DrawCard(new bool[5])));
        }
        Assert.Equal((diamonds, goldfish, silverfish), (Home.diamond, Home.goldfish, Home.silverfish));
        // Kinds of rolls and of drawn cards count together, RandomDraw included.
        Assert.Equal(10, kinds.Count);

        // Kinds other than Diamond and SilverFish go to goldfish, so a loss has to be reported as
        // a negative amount.
        void AddAmount(CardRarityEnum kind, long amount)
        {
            kinds.Add(kind);
            if (kind == Diamond) diamonds += amount;
            else if (kind == SilverFish) silverfish += amount;
            else goldfish += amount;
        }
    }

    [Fact]
    public void Dice_board_balances_neither_overflow_nor_fall_below_zero()
    {
        for (int i = 0; i < 200; i++)
        {
            SetHome(int.MaxValue, int.MaxValue, int.MaxValue, homeLevel: 300);
            var rollResult = player.Apply(new RollDice(Home.dicePosition, 20));
            if (rollResult.Kind == RandomDraw) player.Apply(new DrawCard(new bool[5]));
            // A roll may cost no more than its stake, so int.MaxValue - 20 diamonds still pass.
            // Silverfish must stay at the maximum, and a goldfish balance that wrapped around
            // would be negative.
            Assert.True(Home is { diamond: > int.MaxValue - 21, goldfish: > 0, silverfish: int.MaxValue });
        }
        DiceRoll roll;
        do
        {
            SetHome(1, goldfish: 100);
            roll = player.Apply(new RollDice(Home.dicePosition, 1));
        }
        while (roll.Kind != GoldFishLoss);
        // The loss takes the 100 goldfish and stops at zero, and the stake takes the only diamond.
        Assert.Equal((0, 0), (Home.goldfish, Home.diamond));
    }

    [Fact]
    public void Dice_board_rejects_unaffordable_stakes_and_outdated_positions()
    {
        SetHome(4);
        Assert.Equal(CloudError.InsufficientBalance, player.GetRefusal(new RollDice(0, 5)));
        Assert.Equal(CloudError.AlreadyDone, player.GetRefusal(new RollDice(1, 1)));
        // The player could afford 4, but the board does not accept it as a stake.
        foreach (int stake in (int[])[0, -20, 4])
            Assert.Equal(CloudError.BadRequest, player.GetRefusal(new RollDice(0, stake)));
        Assert.Equal(CloudError.BadRequest, player.GetRefusal(new DrawCard([])));
        Assert.Equal((4, 0), (Home.diamond, Home.dicePosition));
    }

    [Theory]
    [InlineData(150, 1, 2, 3, 5, 10, 1)]
    [InlineData(9, 1, 2, 1)]
    [InlineData(500, 5, 10, 20, 1, 2)]
    public void Dice_board_offers_higher_stakes_to_players_with_more_diamonds(int diamonds, params int[] stakes)
    {
        // Pairs each stake with its successor. With 9 diamonds, 2 leads back to 1, while 150
        // diamonds allow 3, 5 and 10 as well.
        foreach (var (current, next) in stakes.Zip(stakes[1..]))
            Assert.Equal(next, PetHomeRules.NextMultiple(current, diamonds));
    }
}

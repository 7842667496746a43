using Velmora.Screen.Motion;
using static Velmora.Rules.CardRarityEnum;

namespace Velmora.Client.PetHome;

/// <summary>
/// A card of the dice board, or of the moving strip from which the player draws a prize. When the card is turned over,
/// the amount that it pays flies up.
/// </summary>
public sealed class SliderCard : Component
{
    const float TurnTime = .4f, RiseTime = .9f, RiseDistance = 60;

    // "Boarder" stands for the border of the card.
    [Id] readonly Widget CardFront = null!, CardBack = null!, frontBackground = null!, frontBoarder = null!,
        frontSeparator = null!, backBackground = null!, backBoarder = null!, backIcon = null!;
    [Id] readonly Widget goldFishImage = null!, silverFishImage = null!, diamondImage = null!, randomImage = null!,
        trapImage = null!;

    /// <summary>The name of what the card pays, such as "diamonds".</summary>
    [Id] readonly Widget fishCardDesc = null!;

    /// <summary>The amount on the card, and the same amount flying up.</summary>
    [Id] readonly Widget fishNum = null!, fishFloatNum = null!;
    Vector2 flightEnd;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        flightEnd = fishFloatNum.Position;
        ShowBack();
    }

    /// <summary>Shows the back of the card. It is the same for all kinds except collection cards.</summary>
    public void ShowBack(CardRarityEnum kind = GoldFishFew)
    {
        var images = CardRarityUtils.IsCollectCard(kind) ? CardUIAsset.GetAsset(kind) : CardUIAsset.GetDefaultAsset();
        backBackground.Look = images.background;
        backBoarder.Look = images.border;
        backIcon.Look = images.backIcon;
        (CardFront.Visible, CardBack.Visible) = (false, true);
        fishFloatNum.Visible = false;
        Node.FlipWidth = 1;
    }

    /// <summary>Turns the card over to its face, which shows the kind and the amount.</summary>
    public void Reveal(CardRarityEnum kind, long amount)
    {
        var images = CardUIAsset.GetAsset(kind);
        frontBackground.Look = images.background;
        frontBoarder.Look = images.border;
        frontSeparator.Look = images.separator;
        goldFishImage.Visible = kind == GoldFishLoss || CardRarityUtils.IsGoldFishCard(kind);
        silverFishImage.Visible = kind == SilverFish;
        diamondImage.Visible = kind == Diamond;
        (randomImage.Visible, trapImage.Visible) = (kind == RandomDraw, kind == Trap);
        string number = kind == Diamond
            ? Numbers.Format((int)amount)
            : NumberViewUtil.FormatValue((int)Math.Clamp(amount, int.MinValue, int.MaxValue));
        fishCardDesc.Text = MenuManager.Localization(kind switch
        {
            RandomDraw => "高奖励",
            Trap => "无奖励",
            Diamond => "钻石",
            GoldFishLoss => "损失",
            >= CollectCommon => CollectionRarityUtils.TransferRarityText(kind - CollectCommon + 1),
            _ => CardRarityUtils.GetFishCardDesc(kind)
        });
        fishNum.Text = kind switch
        {
            RandomDraw => MenuManager.Localization("抽卡"),
            Trap => MenuManager.Localization("休息"),
            >= CollectCommon => "",
            _ => number
        };
        if (kind is RandomDraw or Trap or >= CollectCommon) fishFloatNum.Text = "";
        else fishFloatNum.Text = amount > 0 ? "+" + number : number;
        fishFloatNum.Visible = false;

        App.Tweens.Kill(Node);
        App.Tweens.Run(Node, TurnTime, t =>
        {
            Node.FlipWidth = Math.Abs(1 - 2 * t);
            (CardFront.Visible, CardBack.Visible) = (t >= .5f, t < .5f);
        }, Ease.InOut, onEnd: LetAmountFlyUp);
    }

    void LetAmountFlyUp()
    {
        fishFloatNum.Visible = true;
        App.Tweens.Run(Node, RiseTime,
            t => (fishFloatNum.Position, fishFloatNum.Alpha) =
                (flightEnd - new Vector2(0, RiseDistance * (t - 1)), Math.Min(4 * t, 1)));
    }
}

using Velmora.Screen.Text;

namespace Velmora.Client.PetHome;

/// <summary>A post about a cat's outing: a picture, a sentence, and what the cat has brought home.</summary>
public sealed class MeowFriendCircleItem : Component
{
    const float BetweenGains = 150;

    [Id] readonly Widget playerAvatarImg = null!, nameText = null!, catAvatarImg = null!, contentText = null!,
        pictureImg = null!, addressText = null!, timeText = null!;
    [Id] readonly Widget diamond = null!, diamondText = null!, silverFish = null!, silverFishText = null!,
        emotion = null!, emotionText = null!;
    [Id] readonly Widget collection = null!, collectionBGImg = null!, collectionIconImg = null!,
        collectionNameText = null!,
        collectionDescribeText = null!, collectionValueText = null!, rarityValueText = null!;
    [Id] readonly Node collectionNew = null!, rise = null!;
    float firstGain;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        firstGain = emotion.Position.X;
    }

    public void Show(PetStory story)
    {
        playerAvatarImg.ShowAvatar(story.Avatar);
        nameText.Text = $"{RichText.Escape(story.PlayerName)}-{MenuManager.Localization(story.Cat.name)}";
        (catAvatarImg.Look, pictureImg.Look) = ("avatar/pet_" + story.Cat.id, "item/outing_" + story.Outing.name);
        contentText.Text = MenuManager.Localization(story.Outing.content);
        addressText.Text = MenuManager.Localization(story.Outing.location);
        timeText.Text = PetStory.GetTimeDifference(story.Time, DateTimeUtil.GetSecondsTimestamp());
        float place = firstGain;
        ShowGain(emotion, emotionText, story.Outing.emotion, ref place);
        ShowGain(silverFish, silverFishText, story.Outing.silverFish, ref place);
        ShowGain(diamond, diamondText, story.Outing.diamond, ref place);
        collection.Visible = story.Find != null;
        if (story.Find != null) ShowFind(story, story.Find);
    }

    static void ShowGain(Widget gain, Widget label, int amount, ref float place)
    {
        gain.Visible = amount != 0;
        if (amount == 0) return;
        (gain.Position.X, label.Text) = (place, amount > 0 ? "+" + Numbers.Format(amount) : Numbers.Format(amount));
        place += BetweenGains;
    }

    void ShowFind(PetStory story, CollectionDefine find)
    {
        collectionBGImg.Look = "find_" + CollectionRarityUtils.ConvertCollectionRarity(find.rarity);
        collectionIconImg.Look = "item/find_" + find.code;
        collectionNameText.Text = MenuManager.Localization(find.name);
        collectionDescribeText.Text = MenuManager.Localization(find.describe);
        collectionValueText.Text = PetTexts.Filled("收藏值 <size=42><color=white>{0}</color></s>", story.Value);
        rarityValueText.Text = MenuManager.Localization(CollectionRarityUtils.TransferRarityText(find.rarity));
        (collectionNew.Visible, rise.Visible) = (story.IsNew, story.IsRise);
    }
}

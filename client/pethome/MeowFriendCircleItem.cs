/*
 * Fills one post from a PetStory, from the author's line down to the found item. Show can be
 * called again for another story, so it sets the visibility of each optional part both ways and
 * lays out the gains anew from the starting point stored in OnCreate. ShowGain hands the
 * horizontal position on from one gain to the next, so that those shown stand side by side without
 * gaps.
 */
using Velmora.Screen.Text;

namespace Velmora.Client.PetHome;

/// <summary>A post about a cat's outing: a picture, a sentence, and what the cat has brought home.</summary>
public sealed class MeowFriendCircleItem : Component
{
    const float GainSpacing = 150;

    [Id] readonly Widget playerAvatarImg = null!, nameText = null!, catAvatarImg = null!, contentText = null!,
        pictureImg = null!, addressText = null!, timeText = null!;
    [Id] readonly Widget diamond = null!, diamondText = null!, silverFish = null!, silverFishText = null!,
        emotion = null!, emotionText = null!;
    [Id] readonly Widget collection = null!, collectionBGImg = null!, collectionIconImg = null!,
        collectionNameText = null!, collectionDescribeText = null!, collectionValueText = null!,
        rarityValueText = null!;

    // marks for a thing that the player didn't have, and for one that is more valuable than the player's
    [Id] readonly Node collectionNew = null!, rise = null!;
    /// <summary>
    /// Horizontal place of the emotion widget in the layout; the first gain shown goes there,
    /// whichever it is.
    /// </summary>
    float firstGainX;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        firstGainX = emotion.Position.X;
    }

    public void Show(PetStory story)
    {
        playerAvatarImg.ShowAvatar(story.Avatar);
        // The player's name is escaped so that characters in it aren't read as markup.
        nameText.Text = $"{RichText.Escape(story.PlayerName)}-{MenuManager.Localization(story.Cat.name)}";
        (catAvatarImg.Look, pictureImg.Look) = ("avatar/pet_" + story.Cat.id, "item/outing_" + story.Outing.name);
        contentText.Text = MenuManager.Localization(story.Outing.content);
        addressText.Text = MenuManager.Localization(story.Outing.location);
        timeText.Text = PetStory.GetTimeDifference(story.Time, DateTimeUtil.GetSecondsTimestamp());
        float x = firstGainX;
        // With emotion 5, silver fish 0 and diamonds 3, emotion stands at firstGainX and diamonds
        // at firstGainX + 150, as a zero amount takes no space.
        ShowGain(emotion, emotionText, story.Outing.emotion, ref x);
        ShowGain(silverFish, silverFishText, story.Outing.silverFish, ref x);
        ShowGain(diamond, diamondText, story.Outing.diamond, ref x);
        collection.Visible = story.FoundItem != null;
        if (story.FoundItem != null) ShowFoundItem(story, story.FoundItem);
    }

    static void ShowGain(Widget gain, Widget label, int amount, ref float x)
    {
        gain.Visible = amount != 0;
        if (amount == 0) return;
        gain.Position.X = x;
        label.Text = amount > 0 ? "+" + Numbers.Format(amount) : Numbers.Format(amount);
        x += GainSpacing;
    }

    void ShowFoundItem(PetStory story, CollectionDefine item)
    {
        collectionBGImg.Look = "find_" + CollectionRarityUtils.ConvertCollectionRarity(item.rarity);
        collectionIconImg.Look = "item/find_" + item.code;
        collectionNameText.Text = MenuManager.Localization(item.name);
        collectionDescribeText.Text = MenuManager.Localization(item.describe);
        // The value is that of this find, from the story; the item's definition has only a range.
        collectionValueText.Text = PetTexts.Format("收藏值 <size=42><color=white>{0}</color></s>", story.Value);
        rarityValueText.Text = MenuManager.Localization(CollectionRarityUtils.TransferRarityText(item.rarity));
        (collectionNew.Visible, rise.Visible) = (story.IsNew, story.IsRise);
    }
}

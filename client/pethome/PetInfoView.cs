namespace Velmora.Client.PetHome;

/// <summary>The description and the mood of a cat. They appear next to the cat together with its wishes.</summary>
public sealed class PetInfoView : Component
{
    [Id] readonly Widget nameText = null!, levelText = null!, genderText = null!, characterText = null!,
        stateText = null!;

    protected override void OnCreate() => IdAttribute.Bind(this, Node);

    public void Show(PetCat cat, int level, CatState state)
    {
        nameText.Text = MenuManager.Localization(cat.name);
        levelText.Text = PetTexts.Format("等级：{0}级", level);
        genderText.Text = PetTexts.JoinLabel("性别：", MenuManager.Localization(cat.gender));
        characterText.Text = MenuManager.Localization(cat.character);
        stateText.Text = PetTexts.DescribeCat(state, App.Texts.IsLatin);
        Node.Visible = true;
    }
}

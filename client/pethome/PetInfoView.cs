namespace Velmora.Client.PetHome;

/// <summary>Who a cat is, and how she feels: stands beside her while her wishes are shown.</summary>
public sealed class PetInfoView : Component
{
    [Id] readonly Widget nameText = null!, levelText = null!, genderText = null!, characterText = null!, stateText = null!;

    protected override void OnCreate() => IdAttribute.Bind(this, Node);

    public void Show(PetCat who, int level, CatState state)
    {
        nameText.Text = MenuManager.Localization(who.name);
        levelText.Text = PetTexts.Filled("等级：{0}级", level);
        genderText.Text = PetTexts.Labelled("性别：", MenuManager.Localization(who.gender));
        characterText.Text = MenuManager.Localization(who.character);
        stateText.Text = PetTexts.Of(state, App.Texts.IsLatin);
        Node.Visible = true;
    }
}

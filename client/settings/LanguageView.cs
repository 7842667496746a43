namespace Velmora.Client.Settings;

/// <summary>
/// The window in which the player chooses the language. After a confirmation, all screens are created again.
/// </summary>
/// <param name="reload">replaces the scene, because its texts are in the old language</param>
public sealed class LanguageView(Action reload) : Component, IQuestion
{
    /// <summary>The preference that stores the choice.</summary>
    public const string LanguageKey = "language";

    // In the order of TextTable.Languages.
    static readonly string[] setLanguageButtons = ["zhCN", "zhTW", "en", "es", "pt"];

    protected override void OnCreate()
    {
        var close = Node.Find<Widget>("close");
        close.Clicked += OnChangeActive;
        close.Attach(new KeyShortcut());
        for (int i = 0; i < setLanguageButtons.Length; i++)
        {
            var button = Node.Find<Widget>(setLanguageButtons[i]);
            string language = TextTable.Languages[i];
            App.Screens.ApplyLook(button, App.Texts.Language == language ? "btn_gold_selected" : "btn_cream");
            button.Clicked += () => Choose(language, button.Text);
        }
    }

    /// <summary>Opens or closes the window.</summary>
    public void OnChangeActive()
    {
        Node.Visible = !Node.Visible;
        Node.MoveToFront();
    }

    void Choose(string language, string name)
    {
        if (App.Texts.Language == language) return;
        PopUpUI.GetOrCreate(Scene).ShowPopUp("切换语言", new("游戏语言切换为{0} 切换后需重新登陆", name), "确定", "取消", () =>
        {
            App.Preferences.SetText(LanguageKey, language);
            App.Texts.Language = language;
            reload();
        });
    }
}

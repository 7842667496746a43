using Velmora.Screen.Motion;

namespace Velmora.Client.Phrases;

/// <summary>The window in which a player chooses what he can say in a match: messages on one page, feelings on the other.</summary>
public sealed class CustomView : Component
{
    CustomSchemeView[] pages = [];
    Tabs toggles = null!;
    Widget defaultBtn = null!, editBtn = null!, cancelBtn = null!, confirmBtn = null!;

    CustomSchemeView Page => pages[toggles.Chosen];

    /// <summary>Puts the window over the widgets of a scene, hidden.</summary>
    public static CustomView AddTo(Scene scene)
    {
        var window = scene.Root.Add(scene.App.Screens.Build("phrases"));
        window.Visible = false;
        return window.Attach(new CustomView());
    }

    protected override void OnCreate()
    {
        (PopUpUI popUp, MessagesUI messages) = (PopUpUI.AddTo<PopUpUIText>(Scene), MessagesUI.AddTo(Scene));
        pages =
        [
            Node.Find("CustomMessageView").Attach(new CustomMessageView { popUp = popUp, messages = messages }),
            Node.Find("CustomEmoticonView").Attach(new CustomEmoticonView { popUp = popUp, messages = messages }),
        ];
        toggles = new([Node.Find<Widget>("toggle0"), Node.Find<Widget>("toggle1")]);
        toggles.Changed += index =>
        {
            GUISoundManager.Instance?.PlaySwitchCategoryOp1Sound();
            Show(index);
        };
        Node.Find<Widget>("close").Clicked += SetActive;
        defaultBtn = Button("defaultBtn", page => page.AskDefault());
        editBtn = Button("editBtn", page => page.Edit());
        cancelBtn = Button("cancelBtn", page => page.Cancel());
        confirmBtn = Button("confirmBtn", page => page.Confirm());
        App.Soon.Panel(Node);
    }

    Widget Button(string id, Action<CustomSchemeView> act)
    {
        var button = Node.Find<Widget>(id);
        button.Attach(new ButtonEffect());
        button.Clicked += () =>
        {
            GUISoundManager.Instance?.PlayCommonButtonClick();
            act(Page);
        };
        return button;
    }

    /// <summary>Opens the window, or closes it.</summary>
    public void SetActive()
    {
        Node.Visible = !Node.Visible;
        if (!Node.Visible) { GUISoundManager.Instance?.PlaySwitchAndReturnSound(); return; }
        GUISoundManager.Instance?.PlayEnterGameRoomSound();
        var panel = Node.Find("CustomView");
        App.Tweens.Run(panel, .2f, t => panel.Scale = .92f + .08f * t, Ease.OutBack);
    }

    protected override void OnShow()
    {
        toggles.Choose(0, silent: true);
        Show(0);
        GUIFeedbacksManager.Instance?.PlayShowCustomFeedbacks();
        GUIFeedbacksManager.Instance?.PlayHideMainButtonFeedbacks();
    }

    protected override void OnHide()
    {
        GUIFeedbacksManager.Instance?.PlayHideCustomFeedbacks();
        GUIFeedbacksManager.Instance?.PlayShowMainButtonFeedbacks();
    }

    void Show(int index)
    {
        for (int i = 0; i < pages.Length; i++) pages[i].Node.Visible = i == index;
        defaultBtn.Text = MenuManager.Localization(pages[index].ToDefault);
    }

    protected override void OnUpdate(float time)
    {
        defaultBtn.Visible = editBtn.Visible = !Page.isEdit;
        cancelBtn.Visible = confirmBtn.Visible = Page.isEdit;
    }
}

/*
 * Hosts the two scheme pages and gives them the same pop-up and message area. The tabs decide
 * which page is visible, and the four buttons act on that page. Each page keeps its own edit
 * state, so switching tabs neither confirms nor cancels an edit.
 */
namespace Velmora.Client.Phrases;

/// <summary>Lets players choose what they can say in a match: messages on one page, emoticons on the other.</summary>
public sealed class CustomView() : Panel("phrases", "CustomView",
    opens: static sounds => sounds.PlayEnterGameRoomSound())
{
    [Id] readonly Widget defaultBtn = null!, editBtn = null!, cancelBtn = null!, confirmBtn = null!;
    CustomSchemeView[] pages = [];
    Tabs toggles = null!;

    CustomSchemeView SelectedPage => pages[toggles.SelectedIndex];

    protected override void OnCreate()
    {
        (PopUpUI popUp, MessagesUI messages) = (PopUpUI.GetOrCreate(Scene), MessagesUI.AddTo(Scene));
        // The order must match the toggles, because the selected tab's index picks the page.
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
        BindButton(defaultBtn, page => page.ConfirmRestore());
        BindButton(editBtn, page => page.Edit());
        BindButton(cancelBtn, page => page.Cancel());
        BindButton(confirmBtn, page => page.Confirm());
    }

    void BindButton(Widget button, Action<CustomSchemeView> action)
    {
        button.Attach(new ButtonEffect());
        // The page is looked up at the click, not when the button is bound, so one handler serves
        // both tabs.
        button.Clicked += () => action(SelectedPage);
    }

    protected override void OnShow()
    {
        // Selected silently to avoid the tab sound on opening; Show(0) then does the rest of the
        // handler's work.
        toggles.Select(0, silent: true);
        Show(0);
    }

    void Show(int index)
    {
        for (int i = 0; i < pages.Length; i++) pages[i].Node.Visible = i == index;
        defaultBtn.Text = MenuManager.Localization(pages[index].RestoreLabel);
    }

    protected override void OnUpdate(float time)
    {
        // Checked on each update because a page can also begin an edit itself, when a slot is
        // filled.
        defaultBtn.Visible = editBtn.Visible = !SelectedPage.isEdit;
        cancelBtn.Visible = confirmBtn.Visible = SelectedPage.isEdit;
    }
}

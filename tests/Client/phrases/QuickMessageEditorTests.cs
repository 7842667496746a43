/*
 * Tests the editor in which a player picks quick messages and emoticons for a row of slots. The
 * helpers work on whichever of its two pages is visible: a test chooses a row, puts it into a
 * slot, and confirms or cancels. Only confirming writes the ids to the preferences, in slot order
 * and each followed by an ampersand, and the tests compare that text with what the slots show.
 */
using Velmora.Client.Phrases;

namespace Velmora.Client.Tests.Phrases;

public sealed class QuickMessageEditorTests : IDisposable
{
    const string MessagesKey = "local_quick_message_ids", EmoticonsKey = "local_emoticon_ids";

    readonly TestScene test = new();
    readonly CustomView view;

    public QuickMessageEditorTests()
    {
        // One emoticon is unlocked before the view is created, so the emoticon page has something
        // to choose.
        UserManager.Instance.unlockEmoticon["比心_8"] = true;
        view = Panel.GetOrCreate<CustomView>(test.Scene);
    }

    public void Dispose() => test.Dispose();

    Node Page => view.Node.Find("CustomMessageView") is { Visible: true } messages
        ? messages : view.Node.Find("CustomEmoticonView");
    /// <summary>
    /// Read again on each use, because the slots that are visible change as the player edits.
    /// </summary>
    List<Node> Slots => [.. Page.Find("displaySchemeContent").Children.Where(slot => slot.Visible)];

    void Open(int page = 0)
    {
        // SetActive switches the view on or off, so an open view is closed first and then opened
        // afresh with the current preferences and unlocks.
        if (view.Node.Visible) view.SetActive();
        test.Run(.1f);
        view.SetActive();
        test.Run(.3f);
        if (page > 0) Tap("toggle1");
    }

    void Tap(string button) => Tap(test.Root.Find(button));

    void Tap(Node button)
    {
        test.App.Stage.Tap(button);
        test.Run(.02f);
    }

    /// <summary>
    /// Finds the row by its text in the second child of the page, the list to choose from, and not
    /// among the slots.
    /// </summary>
    void Choose(string text) =>
        Tap(Page.Children[1].Children.First(row => GetTexts(row).Contains(text)).Find("selectBtn"));

    /// <summary>
    /// Messages and emoticons name their label differently. The one an item lacks is null and drops
    /// out, so this serves both pages.
    /// </summary>
    static string[] GetTexts(Node item)
    {
        Node?[] labels = [item.FindOrNull("content"), item.FindOrNull("emoticonName")];
        return [.. labels.OfType<Widget>().Select(label => label.Text)];
    }

    string[] ChosenTexts => [.. Slots.SelectMany(GetTexts).Where(text => text != "")];

    [Fact]
    public void Quick_messages_that_the_player_chooses_are_saved_in_order()
    {
        Open();
        Assert.Equal(QuickChatSet.quickMessageString, ChosenTexts);
        Tap("editBtn");
        foreach (var slot in Slots) Tap(slot.Find("crossBtn"));
        Choose("没事不急");
        Tap(Slots[2].Find("plusBtn"));
        Choose("666");
        // The second message goes into a slot far from the first, yet the saved text has no gap:
        // only the order counts.
        Tap(Slots[9].Find("plusBtn"));
        Assert.False(test.App.Preferences.Has(MessagesKey));
        Tap("confirmBtn");
        Assert.Equal("3&0&", test.App.Preferences.GetText(MessagesKey));
        Assert.Equal(["没事不急", "666"], ChosenTexts);
        Assert.Equal([3, 0], QuickChatSet.Messages.Read(test.App.Preferences));

        Tap("defaultBtn");
        Tap("confirmLabel");
        Assert.Equal(15, QuickChatSet.Messages.Read(test.App.Preferences).Count);
        Assert.Equal(QuickChatSet.quickMessageString, ChosenTexts);
    }

    [Fact]
    public void Cancelling_restores_the_previous_quick_messages()
    {
        test.App.Preferences.SetText(MessagesKey, "3&0&");
        Open();
        Tap(Slots[5].Find("plusBtn"));                                              // no message has been chosen yet
        var toast = Assert.Single(MessagesUI.AddTo(test.Scene).Toasts);
        Assert.Equal("请选择添加信息", ((Widget)toast).Text);
        Choose("小心草丛");
        Tap(Slots[5].Find("plusBtn"));
        // Switching replaces the message in the slot with the chosen one, which may then appear
        // twice.
        Tap(Slots[0].Find("switchBtn"));
        Assert.Equal(["小心草丛", "666", "小心草丛"], ChosenTexts);
        Tap("cancelBtn");
        Assert.Equal(["没事不急", "666"], ChosenTexts);
        Assert.Equal("3&0&", test.App.Preferences.GetText(MessagesKey));
    }

    [Fact]
    public void Only_unlocked_emoticons_can_be_chosen()
    {
        Open(page: 1);
        var rows = Page.Find("replaceableEmoticonContent").Children;
        Assert.Equal(["比心", "害怕", "疑惑"], rows.Take(3).SelectMany(GetTexts));
        Assert.True(rows[0].Find("selectBtn").Visible);
        Assert.True(rows[1].Find("lockObj").Visible);
        // The button of a locked emoticon is hidden, and tapping a hidden button throws.
        Assert.Throws<InvalidOperationException>(() => Tap(rows[1].Find("selectBtn")));
        Choose("比心");
        Tap(Slots[0].Find("plusBtn"));

        UserManager.Instance.unlockEmoticon["害怕_210"] = true;
        // Reopening makes the view take notice of the new unlock.
        Open(page: 1);
        Tap(rows[1].Find("selectBtn"));
        Tap(Slots[1].Find("plusBtn"));
        Tap("confirmBtn");
        Assert.Equal("8&210&", test.App.Preferences.GetText(EmoticonsKey));

        Tap("editBtn");
        Tap(Slots[0].Find("crossBtn"));
        Tap("confirmBtn");
        Choose("比心");
        // Removing emoticon 8 has moved 210 to the front, so 8 now follows it and the saved order
        // is reversed.
        Tap(Slots[1].Find("plusBtn"));
        Tap("confirmBtn");
        Assert.Equal("210&8&", test.App.Preferences.GetText(EmoticonsKey));
        Tap("defaultBtn");
        Tap("confirmLabel");
        Assert.Equal((true, ""), (test.App.Preferences.Has(EmoticonsKey), test.App.Preferences.GetText(EmoticonsKey)));
    }
}

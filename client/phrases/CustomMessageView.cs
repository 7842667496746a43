/*
 * Fills the shared scheme page with the default quick messages as its catalogue, none of them
 * locked.
 */
namespace Velmora.Client.Phrases;

/// <summary>Lets players choose and order the quick messages for matches.</summary>
public sealed class CustomMessageView() : CustomSchemeView(QuickChatSet.Messages)
{
    public override string RestoreLabel => "恢复";
    protected override string RestoreQuestion => "是否恢复默认方案";
    protected override string NothingChosenMessage => "请选择添加信息";
    protected override string CatalogueId => "replaceableMessageContent";

    protected override IEnumerable<int> GetChoices() => QuickChatSet.Messages.Defaults;

    /// <summary>
    /// The ID is used directly as an index into the message table; only negative IDs, the empty
    /// slots, are caught.
    /// </summary>
    protected override void Show(Node item, int id) =>
        item.Find<Widget>("content").Text = id < 0 ? "" : MenuManager.Localization(QuickChatSet.quickMessageString[id]);
}

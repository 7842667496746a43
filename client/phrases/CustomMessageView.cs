namespace Velmora.Client.Phrases;

/// <summary>Lets players choose and order the quick messages for matches.</summary>
public sealed class CustomMessageView() : CustomSchemeView(QuickChatSet.Messages)
{
    public override string ToDefault => "恢复";
    protected override string Question => "是否恢复默认方案";
    protected override string NothingChosen => "请选择添加信息";
    protected override string Catalogue => "replaceableMessageContent";

    protected override IEnumerable<int> Offer() => QuickChatSet.Messages.Defaults;

    protected override void Show(Node item, int id) =>
        item.Find<Widget>("content").Text = id < 0 ? "" : MenuManager.Localization(QuickChatSet.quickMessageString[id]);
}

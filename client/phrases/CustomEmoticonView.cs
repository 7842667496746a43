namespace Velmora.Client.Phrases;

/// <summary>
/// Lets players choose and order the emoticons for matches. Players can only choose emoticons that they own.
/// </summary>
public sealed class CustomEmoticonView() : CustomSchemeView(QuickChatSet.Emoticons)
{
    public override string RestoreLabel => "清空";
    protected override string RestoreQuestion => "是否清空局内表情";
    protected override string NothingChosenMessage => "请选择添加表情";
    protected override string CatalogueId => "replaceableEmoticonContent";

    protected override bool IsLocked(int id) =>
        EmoticonList.GetEmoticonInfo(id) is not { } info
            || !UserManager.Instance.unlockEmoticon.GetValueOrDefault(info.Key);

    /// <summary>
    /// The player's own emoticons in the order of the packs, followed by the locked ones in reverse order.
    /// </summary>
    protected override IEnumerable<int> GetChoices()
    {
        int[] allIds = [.. EmoticonList.All.Select(info => info.index)];
        return allIds.Where(id => !IsLocked(id)).Concat(allIds.Where(IsLocked).Reverse());
    }

    protected override void Show(Node item, int id)
    {
        var info = EmoticonList.GetEmoticonInfo(id);
        var icon = item.Find<Widget>("icon");
        icon.Visible = info != null;
        item.Find<Widget>("emoticonName").Text = info == null ? "" : MenuManager.Localization(info.name);
        if (info != null) icon.Look = info.icon;
    }

    protected override void ShowChoice(Node row, int id)
    {
        Show(row, id);
        row.Find("lockObj").Visible = IsLocked(id);
    }
}

namespace Velmora.Client.Phrases;

/// <summary>
/// Lets players choose and order the emoticons for matches. They can only choose those that they own.
/// </summary>
public sealed class CustomEmoticonView() : CustomSchemeView(QuickChatSet.Emoticons)
{
    const float Faded = .4f;

    public override string ToDefault => "清空";
    protected override string Question => "是否清空局内表情";
    protected override string NothingChosen => "请选择添加表情";
    protected override string Catalogue => "replaceableEmoticonContent";

    protected override bool IsLocked(int id) =>
        EmoticonList.GetEmoticonInfo(id) is not { } info
            || !UserManager.Instance.unlockEmoticon.GetValueOrDefault(info.Key);

    /// <summary>
    /// The player's own emoticons in the order of the packs, followed by the locked ones in reverse order.
    /// </summary>
    protected override IEnumerable<int> Offer()
    {
        int[] all = [.. EmoticonList.All.Select(info => info.index)];
        return all.Where(id => !IsLocked(id)).Concat(all.Where(IsLocked).Reverse());
    }

    protected override void Show(Node item, int id)
    {
        var info = EmoticonList.GetEmoticonInfo(id);
        var icon = item.Find<Widget>("icon");
        icon.Visible = info != null;
        item.Find<Widget>("emoticonName").Text = info == null ? "" : MenuManager.Localization(info.name);
        if (info != null) icon.Look = info.icon;
    }

    protected override void ShowOffered(Node row, int id)
    {
        Show(row, id);
        row.Find("lockObj").Visible = IsLocked(id);
        row.Find("icon").Alpha = IsLocked(id) ? Faded : 1;
    }
}

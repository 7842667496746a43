namespace Velmora.Client.Phrases;

/// <summary>
/// A page of the editor: the player's choice in slots, and next to it everything that can be
/// chosen. Changes are saved only when the player confirms them.
/// </summary>
public abstract class CustomSchemeView(QuickChatSet stored) : Component
{
    protected const int None = -1;

    /// <summary>The IDs in the slots, now and before the player began to edit.</summary>
    readonly List<int> scheme = [], previous = [];
    ScrollList slots = null!, catalogue = null!;
    int[] offered = [];
    int currentIndex = None;

    public required PopUpUI popUp { get; init; }
    public required MessagesUI messages { get; init; }
    public bool isEdit { get; private set; }

    /// <summary>The label of the button that restores the default.</summary>
    public abstract string ToDefault { get; }

    /// <summary>The question that the player must confirm before the default is restored.</summary>
    protected abstract string Question { get; }
    protected abstract string NothingChosen { get; }

    /// <summary>ID of the list with everything that can be chosen.</summary>
    protected abstract string Catalogue { get; }

    protected abstract IEnumerable<int> Offer();

    /// <param name="id">negative for an empty slot</param>
    protected abstract void Show(Node item, int id);
    protected virtual void ShowOffered(Node row, int id) => Show(row, id);
    protected virtual bool IsLocked(int id) => false;

    protected override void OnCreate()
    {
        slots = Node.Find<ScrollList>("displaySchemeContent");
        slots.OnTap(FillSlot, "plusBtn");
        slots.OnTap(FillSlot, "switchBtn");
        slots.OnTap(Remove, "crossBtn");
        slots.Bind = ShowSlot;
        catalogue = Node.Find<ScrollList>(Catalogue);
        catalogue.OnTap(Select, "selectBtn");
        catalogue.Bind = ShowRow;
        Fill();
    }

    // In OnCreate the player's possessions may not have loaded yet.
    protected override void OnStart() => Fill();

    void Fill()
    {
        offered = [.. Offer()];
        catalogue.Count = offered.Length;
        SetEntries(stored.Read(App.Preferences));
    }

    // The player may have unlocked something while the page was hidden.
    protected override void OnShow() => Refresh();

    void Refresh()
    {
        slots.Refresh();
        catalogue.Refresh();
    }

    /// <summary>Moves all entries to the front. Empty slots follow.</summary>
    void SetEntries(IEnumerable<int> ids)
    {
        int[] filled = [.. ids.Where(id => id >= 0)];
        scheme.Clear();
        scheme.AddRange(filled);
        while (scheme.Count < stored.Places) scheme.Add(None);
        slots.Count = scheme.Count;
        Refresh();
    }

    void ShowSlot(Node slot, int index)
    {
        int id = scheme[index];
        Show(slot, id);
        slot.Find("plusBtn").Visible = id < 0;
        slot.Find("switchBtn").Visible = id >= 0 && isEdit && currentIndex >= 0;
        slot.Find("crossBtn").Visible = id >= 0 && isEdit && currentIndex < 0;
    }

    void ShowRow(Node row, int index)
    {
        int id = offered[index];
        ShowOffered(row, id);
        row.Find("selectBtn").Visible = !IsLocked(id);
        row.Find("selectBox").Visible = id == currentIndex;
    }

    void Select(int index)
    {
        currentIndex = currentIndex == offered[index] ? None : offered[index];
        Refresh();
    }

    void FillSlot(int slot)
    {
        if (currentIndex < 0)
        {
            messages.AddMessage(NothingChosen, "", MessageLevel.None);
            return;
        }
        if (!isEdit) Begin();
        scheme[slot] = currentIndex;
        Refresh();
    }

    void Remove(int slot)
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        scheme[slot] = None;
        Refresh();
    }

    void Begin()
    {
        isEdit = true;
        previous.Clear();
        previous.AddRange(scheme);
    }

    public void Edit()
    {
        currentIndex = None;
        Begin();
        Refresh();
    }

    public void Cancel()
    {
        isEdit = false;
        SetEntries(previous);
    }

    public void Confirm()
    {
        (isEdit, currentIndex) = (false, None);
        Save(scheme);
    }

    public void AskDefault() => popUp.ShowPopUp("提示", Question, ToDefault, "取消", () => Save(stored.Defaults));

    void Save(IEnumerable<int> ids)
    {
        stored.Store(App.Preferences, ids);
        SetEntries(ids);
    }
}

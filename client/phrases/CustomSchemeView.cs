namespace Velmora.Client.Phrases;

/// <summary>
/// A page on which players choose their quick messages or emoticons for matches. The slots contain the player's choice,
/// and the catalogue contains everything that can be chosen. Changes are saved when the player confirms them.
/// </summary>
public abstract class CustomSchemeView(QuickChatSet chatSet) : Component
{
    /// <summary>The ID of an empty slot.</summary>
    protected const int None = -1;

    /// <summary>The IDs in the slots, now and before the player began to edit.</summary>
    readonly List<int> scheme = [], schemeBeforeEdit = [];
    ScrollList slots = null!, catalogue = null!;
    int[] choiceIds = [];

    /// <summary>The selected ID in the catalogue; <see cref="None"/> if nothing is selected.</summary>
    int currentIndex = None;

    public required PopUpUI popUp { get; init; }
    public required MessagesUI messages { get; init; }

    /// <summary>Whether the player is changing the slots.</summary>
    public bool isEdit { get; private set; }

    /// <summary>The label of the button that restores the default.</summary>
    public abstract string RestoreLabel { get; }

    /// <summary>The question that the player must confirm before the default is restored.</summary>
    protected abstract string RestoreQuestion { get; }
    protected abstract string NothingChosenMessage { get; }

    /// <summary>ID of the list with everything that can be chosen.</summary>
    protected abstract string CatalogueId { get; }

    protected abstract IEnumerable<int> GetChoices();

    /// <param name="id">negative for an empty slot</param>
    protected abstract void Show(Node item, int id);
    protected virtual void ShowChoice(Node row, int id) => Show(row, id);
    protected virtual bool IsLocked(int id) => false;

    protected override void OnCreate()
    {
        slots = Node.Find<ScrollList>("displaySchemeContent");
        slots.OnTap(FillSlot, "plusBtn");
        slots.OnTap(FillSlot, "switchBtn");
        slots.OnTap(EmptySlot, "crossBtn");
        slots.Bind = ShowSlot;
        catalogue = Node.Find<ScrollList>(CatalogueId);
        catalogue.OnTap(Select, "selectBtn");
        catalogue.Bind = ShowRow;
        FillLists();
    }

    // Fills the lists a second time: in OnCreate, the player's possessions may not have been loaded yet.
    protected override void OnStart() => FillLists();

    void FillLists()
    {
        choiceIds = [.. GetChoices()];
        catalogue.Count = choiceIds.Length;
        SetEntries(chatSet.Read(App.Preferences));
    }

    // The player may have unlocked something while the page was hidden.
    protected override void OnShow() => Refresh();

    void Refresh()
    {
        slots.Refresh();
        catalogue.Refresh();
    }

    /// <summary>Puts the IDs into the first slots, and empties the other slots.</summary>
    void SetEntries(IEnumerable<int> ids)
    {
        int[] filled = [.. ids.Where(id => id >= 0)];
        scheme.Clear();
        scheme.AddRange(filled);
        while (scheme.Count < chatSet.Places) scheme.Add(None);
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
        int id = choiceIds[index];
        ShowChoice(row, id);
        row.Find("selectBtn").Visible = !IsLocked(id);
        row.Find("selectBox").Visible = id == currentIndex;
    }

    void Select(int index)
    {
        currentIndex = currentIndex == choiceIds[index] ? None : choiceIds[index];
        Refresh();
    }

    void FillSlot(int slot)
    {
        if (currentIndex < 0)
        {
            messages.AddMessage(NothingChosenMessage, "", MessageLevel.None);
            return;
        }
        if (!isEdit) BeginEdit();
        scheme[slot] = currentIndex;
        Refresh();
    }

    void EmptySlot(int slot)
    {
        GUISoundManager.Instance?.PlayBackReturnSound();
        scheme[slot] = None;
        Refresh();
    }

    void BeginEdit()
    {
        isEdit = true;
        schemeBeforeEdit.Clear();
        schemeBeforeEdit.AddRange(scheme);
    }

    public void Edit()
    {
        currentIndex = None;
        BeginEdit();
        Refresh();
    }

    public void Cancel()
    {
        isEdit = false;
        SetEntries(schemeBeforeEdit);
    }

    public void Confirm()
    {
        isEdit = false;
        currentIndex = None;
        Save(scheme);
    }

    public void ConfirmRestore() => popUp.ShowPopUp("提示", RestoreQuestion, RestoreLabel, "取消",
        () => Save(chatSet.Defaults));

    void Save(IEnumerable<int> ids)
    {
        chatSet.Store(App.Preferences, ids);
        SetEntries(ids);
    }
}

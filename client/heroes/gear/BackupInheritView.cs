/*
 * Lets the player browse the heirlooms that fit one slot and see the details of the selected one.
 * Show(place, id) loads the candidates and passes the slot's heirloom to Choose, which every
 * selection goes through: it stores the piece, looks up the player's record and redraws both lists
 * and the buttons. The row callbacks read these fields when a list is drawn, so the fields must be
 * set before a list is counted or refreshed.
 */
using Velmora.Sim;

namespace Velmora.Client.Heroes;

/// <summary>All heirlooms for one slot of a set, and the attributes of the selected heirloom.</summary>
sealed class BackupInheritView
{
    /// <summary>
    /// Localization terms indexed by the numeric value of InheritQuality, so their order must
    /// follow the enum.
    /// </summary>
    static readonly string[] qualities = ["空", "普通", "稀有", "史诗"];

    [Id("iconImg2")] readonly Widget iconImg = null!;
    [Id("nameTxt2")] readonly Widget nameTxt = null!;
    [Id("typeTxt2")] readonly Widget typeTxt = null!;
    [Id] readonly Widget cell = null!, qualityTxt = null!, scoreTxt = null!, equip = null!, upgrade = null!;
    [Id("tips2")] readonly Widget tips = null!;
    [Id] readonly ScrollList attributeItems = null!, backupItems = null!;

    readonly Node view;
    InheritInfoAsset[] pieces = [];
    InheritInfoAsset? shownPiece;
    /// <summary>
    /// Decides which row carries the equipped mark and whether the equip button is grey.
    /// </summary>
    int equippedId;

    /// <param name="showMessage">tells the player why they can't select an heirloom</param>
    public BackupInheritView(Node view, Action<string> showMessage)
    {
        this.view = view;
        IdAttribute.Bind(this, view);
        attributeItems.Bind = (row, i) => InheritAttributeItem.Show(row, shownPiece!.AttributeInfos[i].Type,
            shownPiece.AttributeInfos[i].GetValueAt(LevelOf(shownPiece)));
        backupItems.Bind = (row, i) => Show(row, pieces[i]);
        backupItems.OnTap(i =>
        {
            // A record at level 1 without debris counts as not found, so a tap on it only shows
            // the message. Show(place, id) selects its heirloom without this check.
            if (IsFound(pieces[i])) Choose(pieces[i]);
            else showMessage("尚未解锁");
        });
    }

    public bool Visible
    {
        get => view.Visible;
        set => view.Visible = value;
    }

    /// <summary>The selected heirloom; null if the player doesn't own it.</summary>
    public InheritInfo? ChosenHeirloom { get; private set; }

    /// <param name="place">the slot, from 0</param>
    /// <param name="id">the heirloom in this slot</param>
    public void Show(int place, int id)
    {
        pieces = [.. HeirloomSets.GetHeirlooms((InheritType)place)];
        equippedId = id;
        // The row callback indexes pieces, so the array is replaced before the count changes.
        backupItems.Count = pieces.Length;
        Choose(HeirloomSets.FindHeirloom(id));
    }

    /// <summary>Marks an heirloom as equipped.</summary>
    public void Equip(int id)
    {
        equippedId = id;
        backupItems.Refresh();
    }

    /// <summary>
    /// Null stands for an empty slot: the details give way to the hint, and ChosenHeirloom becomes
    /// null.
    /// </summary>
    void Choose(InheritInfoAsset? piece)
    {
        shownPiece = piece;
        // Looked up again on each call, so Refresh picks up the player's current record after an
        // upgrade.
        ChosenHeirloom = piece == null ? null : HeirloomSets.FindOwned(piece.PieceId);
        backupItems.Refresh();
        foreach (var part in (Node[])[cell, iconImg, nameTxt, typeTxt, qualityTxt, scoreTxt, attributeItems])
            part.Visible = piece != null;
        tips.Visible = piece == null;
        tips.Text = InheritItem.EmptyHint;
        // Without an heirloom, the buttons are grey. They stay enabled, because a tap explains what is missing.
        var screens = view.Scene!.App.Screens;
        screens.ApplyLook(equip, ChosenHeirloom == null || ChosenHeirloom.id == equippedId
            ? "btn_disabled" : "btn_blue");
        screens.ApplyLook(upgrade, ChosenHeirloom == null ? "btn_disabled" : "btn_gold");
        // Everything below reads the piece, as does the callback that fills the attribute rows.
        if (piece == null) return;
        var colours = InheritItem.GetColours(piece.Quality);
        (cell.Look, iconImg.Look) = (InheritItem.GetCellLook(piece), InheritItem.GetImageLook(piece));
        nameTxt.Text = MenuManager.Localization(piece.Title);
        nameTxt.Style = nameTxt.Style with { Colour = colours.Name };
        qualityTxt.Text = MenuManager.Localization(qualities[(int)piece.Quality]);
        qualityTxt.Style = qualityTxt.Style with { Colour = colours.Quality };
        typeTxt.Text = MenuManager.Localization(InheritItem.Types[(int)piece.Type]);
        // The score is level × (quality value + 1): level 3 with quality value 2 gives 3 × 3 = 9.
        scoreTxt.Text = $"{MenuManager.Localization("评分")} {LevelOf(piece) * ((int)piece.Quality + 1)}";
        // Shows the first three attributes at most.
        attributeItems.Count = Math.Min(3, piece.AttributeInfos.Count);
        attributeItems.Refresh();
    }

    /// <summary>Updates the view after an upgrade.</summary>
    public void Refresh() => Choose(shownPiece);

    void Show(Node row, InheritInfoAsset piece)
    {
        // An heirloom without a record is drawn from a temporary one at level 1, which isn't added
        // to the player's heirlooms.
        var heirloom = HeirloomSets.FindOwned(piece.PieceId) ?? new() { id = piece.PieceId, level = 1 };
        row.Find<Widget>("bg").Look = InheritItem.GetCellLook(piece);
        row.Find<Widget>("iconImg").Look = InheritItem.GetImageLook(piece);
        row.Find<Widget>("levelTxt").Text = Numbers.Format(heirloom.level);
        row.Find("unLock").Visible = !IsFound(piece);
        row.Find("equipped").Visible = piece.PieceId == equippedId;
        row.Find("selectionFrame").Visible = piece == shownPiece;
        InheritItem.ShowProgress(row.Find<Widget>("progressBar"), row.Find<Widget>("progressValueTxt"), heirloom);
    }

    /// <summary>
    /// Heirlooms that the player doesn't own count as level 1, so their attributes and score can be
    /// previewed.
    /// </summary>
    static int LevelOf(InheritInfoAsset piece) => HeirloomSets.FindOwned(piece.PieceId)?.level ?? 1;

    /// <summary>Returns whether the player has an heirloom, or at least a part of it.</summary>
    static bool IsFound(InheritInfoAsset piece) =>
        HeirloomSets.FindOwned(piece.PieceId) is { } heirloom && (heirloom.level > 1 || heirloom.debris > 0);
}

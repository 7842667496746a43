/*
 * Shows one cat's reading progress and hands purchases to a callback, without changing the cat
 * itself. UpdateStudyInfo stores the cat and the books for its level before it refreshes the list,
 * because Fill builds each row from those two fields. PetView calls it again after a purchase
 * attempt, with the cat's current data.
 */
namespace Velmora.Client.PetHome;

/// <summary>The window with a cat's four books. It shows how far the cat has read each book.</summary>
public sealed class PetStudyView() : Panel("")
{
    [Id] readonly Widget titleText = null!, levelText = null!, careerText = null!;
    [Id] readonly ScrollList studyItems = null!;
    [Id] readonly Node allRead = null!;
    PetCatInfo cat = new();
    PetBook books = new([]);

    /// <summary>Called with the cat and the index of the book that the cat should read next.</summary>
    public Action<PetCatInfo, int>? onBuyClick { get; set; }

    protected override void OnCreate()
    {
        studyItems.Bind = Fill;
        // Reads the field at the time of the tap, so the purchase concerns the cat shown last.
        studyItems.OnTap(book => onBuyClick?.Invoke(cat, book), "buyBtn");
    }

    public void Show(string name, PetCatInfo cat)
    {
        titleText.Text = MenuManager.Localization("学习 - ") + name;
        UpdateStudyInfo(cat);
        Open();
    }

    public void UpdateStudyInfo(PetCatInfo cat)
    {
        this.cat = cat;
        books = PetConfigInfo.FindBookConfig(cat.level);
        bool isGrownUp = PetConfigInfo.IsGrownUp(cat.level);
        int neededXp = PetConfigInfo.GetCatNextLevelXP(cat.level);
        // A grown-up cat gets a full count, with both numbers equal to neededXp.
        int growth = isGrownUp ? neededXp : (int)MathF.Round(cat.growthValue);
        levelText.Text = PetTexts.Format("等级：{0}（{1}/{2}）", cat.level + 1, growth, neededXp);
        careerText.Text = cat.career == "" ? "" : PetTexts.JoinLabel("职业：", MenuManager.Localization(cat.career));
        studyItems.Count = isGrownUp ? 0 : cat.bookStage.Count;
        allRead.Visible = isGrownUp;
        allRead.Find<Widget>("cat").Look = $"cat/pet_{cat.id}:cheers:16";
        studyItems.Refresh();
    }

    void Fill(Node row, int book)
    {
        // With 5 stages, a finished book has 5 read; the index stays at 4, so the row keeps the
        // last stage's texts, faded and with its button disabled.
        int stagesRead = cat.bookStage[book], lastStage = books.stages.Length - 1;
        var stage = books.stages[Math.Min(stagesRead, lastStage)];
        row.Find<Widget>("iconImg").Look = "book_" + book;
        row.Find<Widget>("nameText").Text = MenuManager.Localization(stage.names[book]);
        row.Find<Widget>("describeText").Text = "+" + Numbers.Format((int)MathF.Round(stage.values[book]));
        row.Find<Widget>("priceText").Text = Numbers.Format((int)MathF.Round(stage.prices[book]));
        var marks = row.FindAll<Widget>("indicatorValues");
        for (int i = 0; i < marks.Count; i++) marks[i].Visible = i < stagesRead;
        // The balance decides only the style here; PetView reports a shortage after the tap.
        PriceTag.ApplyStyle(row.Find<Widget>("buyBtn"), "btn_gold",
            stage.prices[book] <= UserManager.Instance.petInfo.goldfish);
        (row.Find<Widget>("buyBtn").Enabled, row.Alpha) = (stagesRead <= lastStage, stagesRead <= lastStage ? 1 : .5f);
    }
}

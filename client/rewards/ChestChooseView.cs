namespace Velmora.Client.Rewards;

/// <summary>
/// Lets the player choose one reward from a hero chest: one of several heroes, or coins. The chest counts as opened
/// when the choice has been saved. Players who leave without a choice can open it again.
/// </summary>
sealed class ChestChooseView()
    : Panel("", "ChestChooseView", opens: static sounds => sounds.PlayOpenChestSound(), closes: static _ => { })
{
    const string CoinsKey = "金币";

    /// <summary>The formatting tag before text in gold.</summary>
    const string GoldColourTag = "<color=#F2D64B>";

    /// <summary>The rewards to choose from: coins and several heroes.</summary>
    static readonly string[] heroNames = [CoinsKey, .. ClaimHeroChest.Heroes];

    [Id] readonly Widget tipsText = null!;

    /// <summary>The buttons that save the choice, and that leave without a choice.</summary>
    [Id] readonly Widget onConfirm = null!, onCancel = null!;
    [Id] readonly ScrollList content = null!;

    /// <summary>The rewards in the order in which the player sees them.</summary>
    List<string> names = [];
    Func<string, Task<bool>> saveChoice = static _ => Task.FromResult(false);
    Action<RewardInfo?> onDone = static _ => { };
    string chosenName = "";

    protected override void OnCreate()
    {
        content.Bind = Bind;
        content.OnTap(Choose);
        onConfirm.OnTapAsync(Confirm);
        onCancel.Clicked += () => onDone(null);
        CloseButton = onCancel;
    }

    /// <param name="saveChoice">saves the choice, and returns whether that succeeded</param>
    /// <param name="onDone">receives the reward; null if the player has left without a choice</param>
    public void Show(Func<string, Task<bool>> saveChoice, Action<RewardInfo?> onDone)
    {
        (this.saveChoice, this.onDone) = (saveChoice, onDone);
        chosenName = "";
        names = [];
        // Heroes that the player owns go to the end. All others are inserted at the front, so the coins come after
        // them.
        foreach (string name in heroNames) names.Insert(IsOwned(name) ? names.Count : 0, name);
        content.Count = names.Count;
        Refresh();
        Open();
    }

    static bool IsOwned(string name) => UserManager.Instance.unlockHero.GetValueOrDefault(name);

    void Refresh()
    {
        tipsText.Text = string.Format(MenuManager.Localization("请从以下奖励中选择{0}个"), GoldColourTag + "1</color>")
            + $" ({GoldColourTag}{(chosenName == "" ? 0 : 1)}</color>/1)";
        onConfirm.Enabled = chosenName != "";
        content.Refresh();
    }

    void Bind(Node row, int i)
    {
        string name = names[i];
        bool isCoin = name == CoinsKey;
        (row.Find("coinObj").Visible, row.Find("portraitImg").Visible) = (isCoin, !isCoin);
        if (!isCoin) row.Find<Widget>("portraitImg").Look = "cat/" + RewardHeroInfo.Of(name)!.Look;
        row.Find<Widget>("nameText").Text = isCoin
            ? Numbers.Format(ClaimHeroChest.Coins) : MenuManager.Localization(name);
        row.Find("hava").Visible = IsOwned(name);                        // the mark for heroes that the player owns
        row.Find("chosen").Visible = name == chosenName;
        row.Alpha = IsOwned(name) ? .6f : 1;
    }

    /// <summary>Selects a reward instead of the previous one. Deselects the reward if it is selected.</summary>
    void Choose(int i)
    {
        if (IsOwned(names[i])) return;
        GUISoundManager.Instance?.PlayHeroChoseClick();
        chosenName = chosenName == names[i] ? "" : names[i];
        Refresh();
    }

    async Task Confirm()
    {
        string choice = chosenName;
        if (choice == "" || !await saveChoice(choice == CoinsKey ? "" : choice) || IsDestroyed) return;
        GUISoundManager.Instance?.PlayReceivingRewardSound();
        ShowToast("领取成功");
        if (!IsOpen) return;                            // the player has closed the page before the response
        Close();
        onDone(choice == CoinsKey ? RewardInfo.Coins(ClaimHeroChest.Coins) : RewardHeroInfo.Of(choice));
    }
}

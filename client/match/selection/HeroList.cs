using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The list of heroes, in which the player chooses one. The match decides whether they get it.</summary>
public sealed partial class CharacterSelectionManager
{
    const int ChatLength = 40;

    static readonly (string Term, HeroType Role)[] roles =
    [
        ("全部", 0), ("坦克", HeroType.Tank), ("战士", HeroType.Warriors),
        ("刺客", HeroType.Assassins), ("法师", HeroType.Mage), ("射手", HeroType.Shooter),
    ];

    [Id] readonly ScrollList toggles = null!;               // the buttons that show only heroes of one role
    [Id] readonly ScrollList HeroesContainer = null!;
    [Id] readonly Widget LockInButton = null!, InputField = null!, tryTxt = null!;

    string lockInText = "";
    HeroSelectButton[] heroes = [];
    List<HeroSelectButton> filteredHeroes = [];
    int role;

    /// <summary>Whether the player has chosen a hero, or got a random hero because they didn't choose.</summary>
    bool isSelectionHero;
    bool isLock;                                            // whether the player can no longer choose another hero
    bool isClone;                                           // whether several players may choose the same hero
    bool showsFreeHeroHint;                                 // whether to say that all heroes are free in custom rooms

    /// <summary>Index of the hero that is shown as chosen, or -1.</summary>
    public int CurrentHeroIndex { get; private set; } = -1;

    void CreateHeroList(MatchModeType mode)
    {
        Func<RuntimePlayer?> getOwnRecord = () => session is RelaySession ? session.Verified.GetPlayerData(Slot) : null;
        heroes = [.. GameData.Heroes.Select(hero => new HeroSelectButton(hero, mode, getOwnRecord))];
        isClone = session.Verified.Config.IsClone;
        toggles.Bind = (row, i) =>
        {
            var button = (Widget)row;
            button.Text = MenuManager.Localization(roles[i].Term);
            App.Screens.ApplyLook(button, i == role ? "btn_gold_selected" : "btn_blue");
        };
        toggles.OnTap(Filter);
        toggles.Count = roles.Length;
        HeroesContainer.Bind = (row, i) =>
        {
            int hero = filteredHeroes[i].Info.Index;
            filteredHeroes[i].Show(row, hero == CurrentHeroIndex, CanTake(hero));
        };
        HeroesContainer.OnTap(i => OnClicked(filteredHeroes[i]));
        Filter(0);
        showsFreeHeroHint = UserManager.Instance.Prices.roomHeroExemption
            && !Array.TrueForAll(heroes, static hero => hero.isUnLock);
        lockInText = LockInButton.Text;
        LockInButton.Visible = false;
        LockInButton.Clicked += OnLockIn;
        var field = new TextField(InputField, ChatLength);
        field.Submitted += _ => field.SendText(SendChat);
    }

    void Filter(int roleIndex)
    {
        role = roleIndex;
        filteredHeroes = [.. heroes.Where(hero => hero.Info.Role.HasFlag(roles[roleIndex].Role))];
        HeroesContainer.Count = filteredHeroes.Count;
        HeroesContainer.Offset = 0;
        toggles.Refresh();
        HeroesContainer.Refresh();
    }

    bool CanTake(int hero) => isClone || !isTaken[hero] && (!isBanPickMatch || isBanPick);

    void OnClicked(HeroSelectButton hero)
    {
        int index = hero.Info.Index;
        bool canChoose = hero.isUnLock && CanTake(index);
        if (!isLock) sheet.Show(hero.Info);
        if (!hero.isUnLock) OfferHero(hero);
        else if (!isLock && !canChoose) ShowHeroIsTaken(index);
        if (isLock || records.Find(Slot) is { Lock: true }) return;
        if (canChoose)
        {
            OnHeroSelection(index, isLock: false, playSound: true);
            return;
        }
        // The button locks the chosen hero. It is hidden while the player looks at another hero.
        LockInButton.Visible = index == CurrentHeroIndex;
    }

    void OfferHero(HeroSelectButton hero) => PurchaseDialog.Open(Scene, Offer.OfHero(hero.Info), () =>
    {
        hero.OnUnLock();
        HeroesContainer.Refresh();
    });

    void ShowHeroIsTaken(int hero)
    {
        var owner = playersTeamA.Concat(playersTeamB).FirstOrDefault(seat => seat.HeroIndex == hero);
        if (owner == null) return;
        string message = string.Format(MenuManager.Localization("{0}已选了这只猫"), owner.DisplayName);
        MessagesUI.AddTo(Scene).AddMessageRaw(message, "", MessageLevel.None);
    }

    public void OnHeroSelection(int hero, bool isLock, bool playSound)
    {
        if (playSound) GUISoundManager.Instance?.PlayHeroChoseClick();
        ChoseHero(hero, isLock);
    }

    /// <summary>
    /// Shows the hero as the player's choice, and sends the choice to the match. Does nothing if the match has locked
    /// another hero for the player.
    /// </summary>
    public void ChoseHero(int hero, bool isLock)
    {
        if (hero < 0 || hero >= heroes.Length) return;
        if (records.Find(Slot) is { Lock: true, HeroIndex: >= 0 and var lockedHero } && lockedHero != hero) return;
        isSelectionHero = true;
        Select(hero);
        records.Choose(hero, isLock, triedSkin);
    }

    void Select(int hero)
    {
        if (hero != CurrentHeroIndex) triedSkin = null;
        CurrentHeroIndex = hero;
        LockInButton.Visible = true;
        sheet.Show(heroes[hero].Info);
        HeroesContainer.Refresh();
        UpdateInheritPageInfo();
    }

    public void OnLockIn()
    {
        if (isLock || CurrentHeroIndex < 0) return;
        ShowLock();
        OnHeroSelection(CurrentHeroIndex, isLock: true, playSound: false);
    }

    void ShowLock()
    {
        if (isLock) return;
        isLock = true;
        GUISoundManager.Instance?.PlayPlayerHeroLockedSound();
        LockInButton.Visible = true;
        LockInButton.Enabled = false;
        LockInButton.Text = MenuManager.Localization("已锁定");
    }

    /// <summary>
    /// Reverts the player's choice, because a team mate has got the hero. The player may choose again.
    /// </summary>
    /// <param name="hero">the hero that the match has for the player, or -1</param>
    void RevertHero(int hero)
    {
        if (CurrentHeroIndex >= 0) ShowHeroIsTaken(CurrentHeroIndex);
        heroOnStage = -1;
        // Shows the list of heroes instead of the chosen hero.
        Content.Visible = true;
        locked.Visible = false;
        CharacterInfoUI.Visible = !isBanPickMatch;
        isSelectionHero = hero >= 0;
        isLock = false;
        LockInButton.Enabled = true;
        LockInButton.Text = lockInText;
        if (hero >= 0)
        {
            Select(hero);
            return;
        }
        CurrentHeroIndex = -1;
        LockInButton.Visible = false;
        inheritPageObj.Visible = false;
        HeroesContainer.Refresh();
    }

    /// <summary>
    /// Shows on the button that the hero is locked or, without a connection, that the choice isn't sent.
    /// </summary>
    void ShowSendingState()
    {
        if (!isLock) return;
        bool isSending = Cloud.Connectivity.IsOffline && session.IsSendingRecord;
        string state = MenuManager.Localization(isSending ? "正在发送" : "已锁定");
        if (LockInButton.Text != state) LockInButton.Text = state;
    }

    /// <summary>
    /// Chooses a random hero for a player who hasn't chosen. The player may use this hero, and no team mate has it.
    /// </summary>
    void HelpSelectionHero()
    {
        if (isSelectionHero) return;
        isSelectionHero = true;
        var availableHeroes = heroes.Where(hero => hero.isUnLock && !isTaken[hero.Info.Index] && hero.Info.CanBeRandom)
            .ToArray();
        if (availableHeroes.Length == 0) return;
        var randomHero = availableHeroes[Random.Shared.Next(availableHeroes.Length)];
        OnHeroSelection(randomHero.Info.Index, isLock: true, playSound: false);
    }

    // ---- chat with the team

    bool SendChat(string text)
    {
        if (!GameLobby.Instance.RequireConnection()) return false;
        session.SendCommand(Slot, new InputMessageCommand { IsEnabled = true, Type = InputMessageType.Message,
            TeamType = InputMessageTeamType.Same, Index = -1, Content = text });
        return true;
    }

    /// <summary>Shows the chat messages that the local team has sent in this tick.</summary>
    void ShowMessages(Frame frame)
    {
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerCommand(slot) is not InputMessageCommand { IsEnabled: true } message) continue;
            if (string.IsNullOrEmpty(message.Content)) continue;
            if (frame.GetPlayerData(slot) is not { } sender || sender.TeamID != LocalTeam) continue;
            if (UserManager.Instance.HasBlocked(sender.UserId ?? "")) continue;
            string maskedText = RichText.Escape(SensitiveWordsManager.Mask(message.Content));
            foreach (var seat in playersTeamA)
                if (seat.Nickname == sender.Nickname) seat.ShowChatMessagesPopup(maskedText);
        }
    }
}

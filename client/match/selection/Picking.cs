using Velmora.Client.Lobby;
using Velmora.Client.Shop;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The heroes, and how one of them becomes the player's. The match decides who gets it.</summary>
public sealed partial class CharacterSelectionManager
{
    const int ChatLength = 40;

    static readonly (string Term, HeroType Role)[] roles =
        [("全部", 0), ("坦克", HeroType.Tank), ("战士", HeroType.Warriors), ("刺客", HeroType.Assassins), ("法师", HeroType.Mage),
            ("射手", HeroType.Shooter)];

    [Id] readonly ScrollList toggles = null!, HeroesContainer = null!;
    [Id] readonly Widget LockInButton = null!, InputField = null!, tryTxt = null!;

    string lockIn = "";
    HeroSelectButton[] heroes = [];
    List<HeroSelectButton> shown = [];
    int role;

    /// <summary>Whether a hero has been chosen, or drawn because the player didn't choose.</summary>
    bool isSelectionHero;
    bool isLock, isClone, mayTry;

    /// <summary>Index of the hero that is shown as chosen, or -1.</summary>
    public int CurrentHeroIndex { get; private set; } = -1;

    void FindHeroes(MatchModeType mode)
    {
        heroes = [.. GameData.Heroes.Select(
            hero => new HeroSelectButton(hero, mode,
                () => session is RelaySession ? session.Verified.GetPlayerData(Slot) : null))];
        isClone = session.Verified.Config.IsClone;
        toggles.Bind = (row, i) =>
        {
            var button = (Widget)row;
            button.Text = MenuManager.Localization(roles[i].Term);
            App.Screens.ApplyLook(button, i == role ? "btn_gold_selected" : "btn_blue");
        };
        toggles.OnTap(Filter);
        toggles.Count = roles.Length;
        HeroesContainer.Bind = (row, i) => shown[i].Show(row, shown[i].Info.Index == CurrentHeroIndex,
            MayTake(shown[i].Info.Index));
        HeroesContainer.OnTap(i => OnClicked(shown[i]));
        Filter(0);
        mayTry = UserManager.Instance.Prices.roomHeroExemption
            && !Array.TrueForAll(heroes, static hero => hero.isUnLock);
        (LockInButton.Visible, lockIn) = (false, LockInButton.Text);
        LockInButton.Clicked += OnLockIn;
        var field = new TextField(InputField, ChatLength);
        field.Submitted += _ => field.SendText(SendChat);
    }

    void Filter(int chosen)
    {
        role = chosen;
        shown = [.. heroes.Where(hero => (hero.Info.Role & roles[chosen].Role) == roles[chosen].Role)];
        (HeroesContainer.Count, HeroesContainer.Offset) = (shown.Count, 0);
        toggles.Refresh();
        HeroesContainer.Refresh();
    }

    bool MayTake(int hero) => isClone || !isTaken[hero] && (!isBanPickMatch || isBanPick);

    void OnClicked(HeroSelectButton hero)
    {
        if (!isLock) sheet.Show(hero.Info);
        if (!hero.isUnLock) PurchaseDialog.Open(Scene, Offer.OfHero(hero.Info), () =>
        {
            hero.OnUnLock();
            HeroesContainer.Refresh();
        });
        else if (!isLock && !MayTake(hero.Info.Index)) ShowHeroIsTaken(hero.Info.Index);
        if (isLock || records.Find(Slot) is { Lock: true }) return;
        if (hero.isUnLock && MayTake(hero.Info.Index)) OnHeroSelection(hero.Info.Index, isLock: false, playSound: true);
        // It locks the chosen hero, not the one that the player looks at.
        else LockInButton.Visible = hero.Info.Index == CurrentHeroIndex;
    }

    void ShowHeroIsTaken(int hero)
    {
        if (playersTeamA.Concat(playersTeamB).FirstOrDefault(seat => seat.HeroIndex == hero) is { } seat)
            MessagesUI.AddTo(Scene).AddMessageRaw(string.Format(MenuManager.Localization("{0}已选了这只猫"), seat.ShownName),
                "", MessageLevel.None);
    }

    public void OnHeroSelection(int hero, bool isLock, bool playSound)
    {
        if (playSound) GUISoundManager.Instance?.PlayHeroChoseClick();
        ChoseHero(hero, isLock);
    }

    /// <summary>
    /// Shows the hero as the player's, and tells the match. Does nothing if the match has locked another one.
    /// </summary>
    public void ChoseHero(int hero, bool isLock)
    {
        if (hero < 0 || hero >= heroes.Length || records.Find(Slot) is { Lock: true, HeroIndex: >= 0 and var held }
            && held != hero) return;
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
    /// Shows the hero that the match knows, and not the one that was chosen here: a team mate was faster. The player
    /// may choose again.
    /// </summary>
    /// <param name="hero">-1: none</param>
    void TakeBack(int hero)
    {
        if (CurrentHeroIndex >= 0) ShowHeroIsTaken(CurrentHeroIndex);
        heroOnStage = -1;
        // The list of heroes again.
        (Content.Visible, locked.Visible, CharacterInfoUI.Visible) = (true, false, !isBanPickMatch);
        isSelectionHero = hero >= 0;
        isLock = false;
        LockInButton.Enabled = true;
        LockInButton.Text = lockIn;
        if (hero >= 0)
        {
            Select(hero);
            return;
        }
        (CurrentHeroIndex, LockInButton.Visible, inheritPageObj.Visible) = (-1, false, false);
        HeroesContainer.Refresh();
    }

    /// <summary>Without a connection the choice hasn't arrived.</summary>
    void ShowLine()
    {
        if (!isLock) return;
        string state = MenuManager.Localization(Cloud.Connectivity.IsOffline && session.IsSendingRecord
            ? "正在发送" : "已锁定");
        if (LockInButton.Text != state) LockInButton.Text = state;
    }

    /// <summary>
    /// Chooses a random hero for a player who hasn't chosen: one that they own and no team mate has. Done only once.
    /// </summary>
    void HelpSelectionHero()
    {
        if (isSelectionHero) return;
        isSelectionHero = true;
        var free = heroes.Where(hero => hero.isUnLock && !isTaken[hero.Info.Index] && hero.Info.IsDrawn).ToArray();
        if (free.Length > 0) OnHeroSelection(free[Random.Shared.Next(free.Length)].Info.Index, isLock: true,
            playSound: false);
    }

    // ---- chat with the team

    bool SendChat(string text)
    {
        if (!GameLobby.Instance.RequireConnection()) return false;
        RoomMessages.Send(PlayerProperties.HeroSelectionChatText, text);
        return true;
    }

    void OnCharacterSelectionChat(Online.RoomPlayer sender, string text)
    {
        if (sender.Properties.Get(PlayerProperties.Side) != LocalTeam) return;
        foreach (var seat in playersTeamA)
            if (seat.Nickname == sender.NickName) seat.ShowChatMessagesPopup(RichText.Escape(text));
    }
}

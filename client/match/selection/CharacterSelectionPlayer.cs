/*
 * Draws one seat from match data, which arrives either as a player record through SetPlayerInfo or
 * as bot data through SetBotInfo. Both return early if nothing has changed, then run SetName,
 * SetHero and UpdateBanPick in that order, because the last reads the portrait visibility that
 * SetHero sets. Part of the state lives in the widgets: the lock, the display name and whether the
 * seat is filled are read back from them. Chat popups run apart from this, on a timer.
 */
using Velmora.Screen.Motion;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A seat in hero selection, with its player, the chosen hero, the turn and chat messages.</summary>
sealed class CharacterSelectionPlayer
{
    const float ChatTime = 3;

    [Id] readonly Node heroSelectFrame = null!;
    [Id] readonly Node ownerHeroSelectFrame = null!;            // marks the local player's seat
    [Id] readonly Node selected = null!;                        // marks another player's turn
    [Id] readonly Node ownerSelected = null!;                   // marks the local player's turn
    [Id] readonly Node unSelectedAvatar = null!, unSelectedAvatarHighlight = null!, Lock = null!;
    [Id] readonly Widget HeroPortrait = null!, nameText = null!, heroNameText = null!, chatMessagesPopup = null!;
    [Id] readonly Widget banPlckTimeTxt = null!;                // seconds that are left of the player's turn

    readonly Node seat;
    readonly NumberLabel secondsLabel;

    RuntimePlayer? player;
    (int Hero, bool IsLocked, QString64 Name) bot;
    /// <summary>
    /// Prototype at the last portrait change, which lets SetHero tell a new look from an update of
    /// only the lock or the time.
    /// </summary>
    AssetRef<EntityPrototype> shownPrototype;

    public CharacterSelectionPlayer(Node seat)
    {
        this.seat = seat;
        IdAttribute.Bind(this, seat);
        secondsLabel = new(banPlckTimeTxt);
        nameText.Style = nameText.Style with { Colour = Color.White };
        heroNameText.Text = "";
        seat.Visible = false;
        Lock.Visible = HeroPortrait.Visible = chatMessagesPopup.Visible = false;
    }

    public string Nickname { get; private set; } = "";
    /// <summary>
    /// Holds the text as drawn, with the colour tag for the local player, so chat senders are
    /// matched by Nickname instead.
    /// </summary>
    public string DisplayName => nameText.Text;
    public int HeroIndex { get; private set; } = -1;
    public bool IsLocked => Lock.Visible;

    /// <summary>Whether the player is disconnected or hasn't joined yet.</summary>
    public bool IsAway { set => seat.Alpha = value ? .5f : 1; }

    /// <param name="ladderNumber">the player's number in a ladder match, which hides names; 0 for none</param>
    /// <param name="hasTurns">whether players choose in turns</param>
    public void SetPlayerInfo(RuntimePlayer record, bool isLocalPlayer, int ladderNumber, bool hasTurns)
    {
        if (ReferenceEquals(record, player)) return;    // each change creates a new record
        // Rebuilds the name only for a new user or nickname. SetBotInfo clears player, so a record
        // that follows a bot is compared with null.
        if (player?.UserId != record.UserId || player?.Nickname != record.Nickname)
        {
            string nickname = record.Nickname ?? "";
            string displayName = ladderNumber > 0 ? MenuManager.Localization("天梯玩家") + Numbers.Format(ladderNumber)
                : RichText.Escape(nickname);
            SetName(nickname, displayName, isLocalPlayer);
        }
        player = record;
        SetHero(record.HeroIndex, record.HeroPrototype, record.Lock);
        UpdateBanPick(isLocalPlayer, hasTurns && record.IsBanPick, (int)record.BanPickTime);
    }

    public void SetBotInfo(in RuntimePlayerData botData)
    {
        // Before the first data the seat is hidden and bot has its default values. Without the
        // visibility check, bot data equal to those defaults would be skipped and the seat would
        // stay hidden.
        bool isShown = player == null && seat.Visible;
        if (isShown && bot.Hero == botData.HeroIndex && bot.IsLocked == botData.Lock
            && bot.Name.Equals(botData.Nickname)) return;
        player = null;
        bot = (botData.HeroIndex, botData.Lock, botData.Nickname);
        SetName("", RichText.Escape(botData.Nickname.ToString()), isLocalPlayer: false);
        SetHero(botData.HeroIndex, botData.HeroPrototype, botData.Lock);
        UpdateBanPick(false, false, 0);
    }

    void SetName(string nickname, string displayName, bool isLocalPlayer)
    {
        Nickname = nickname;
        seat.Visible = true;
        heroSelectFrame.Visible = true;
        ownerHeroSelectFrame.Visible = isLocalPlayer;
        nameText.Text = isLocalPlayer ? $"<color=#FED702>{displayName}</color>" : displayName;
    }

    void SetHero(int hero, AssetRef<EntityPrototype> prototype, bool isLocked)
    {
        HeroIndex = hero;
        // An index outside the hero table, such as -1, counts as no hero, though HeroIndex keeps
        // it as given.
        bool hasHero = hero >= 0 && hero < GameData.Heroes.Length;
        // Comes before the early return, since a lock can arrive while the portrait stays the
        // same.
        Lock.Visible = hasHero && isLocked;
        if (hasHero == HeroPortrait.Visible && prototype.Equals(shownPrototype)) return;
        shownPrototype = prototype;
        HeroPortrait.Visible = hasHero;
        heroNameText.Text = hasHero ? MenuManager.Localization(GameData.Heroes[hero].HeroName) : "";
        if (!hasHero) return;
        HeroPortrait.Look = "bust/" + (HeroLooks.FindDrawing(prototype.Id) ?? GameData.Heroes[hero].Folder);
        // Scales from 0.8 at t = 0 to 1 at t = 1; OutBack overshoots full size a little before it
        // settles.
        seat.Scene!.App.Tweens.Run(HeroPortrait, .25f, t => HeroPortrait.Scale = .8f + .2f * t, Ease.OutBack);
    }

    /// <summary>Shows whether it is the player's turn, and how many seconds are left.</summary>
    void UpdateBanPick(bool isLocalPlayer, bool isTurn, int secondsLeft)
    {
        (selected.Visible, ownerSelected.Visible) = (isTurn && !isLocalPlayer, isTurn && isLocalPlayer);
        // An empty seat shows one of these two placeholders, depending on the turn; a seat with a
        // portrait shows neither.
        unSelectedAvatarHighlight.Visible = isTurn && !HeroPortrait.Visible;
        unSelectedAvatar.Visible = !isTurn && !HeroPortrait.Visible;
        if (isTurn && secondsLeft > 0) secondsLabel.Show(secondsLeft);
        else secondsLabel.Clear();
    }

    public void ShowChatMessagesPopup(string text)
    {
        var scheduler = seat.Scene!.App.Scheduler;
        chatMessagesPopup.Text = text;
        chatMessagesPopup.Visible = true;
        seat.MoveToFront();
        // Drops the timer of the previous message. With messages at 0 and 2, the popup closes at
        // 5; the old timer would hide the second one at 3.
        scheduler.Cancel(chatMessagesPopup);
        scheduler.After(chatMessagesPopup, ChatTime, () => chatMessagesPopup.Visible = false);
    }
}

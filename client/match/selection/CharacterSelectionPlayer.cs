using Velmora.Screen.Motion;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A seat in hero selection, with its player, the chosen hero, the turn and chat messages.</summary>
sealed class CharacterSelectionPlayer
{
    const float ChatTime = 3;

    [Id] readonly Node heroSelectFrame = null!, ownerHeroSelectFrame = null!, selected = null!, ownerSelected = null!,
        unSelectedAvatar = null!, unSelectedAvatarHighlight = null!, Lock = null!;
    [Id] readonly Widget HeroPortrait = null!, nameText = null!, heroNameText = null!, banPlckTimeTxt = null!,
        chatMessagesPopup = null!;

    readonly Node seat;
    readonly NumberLabel seconds;

    RuntimePlayer? player;
    (int Hero, bool IsLocked, QString64 Name) bot;
    AssetRef<EntityPrototype> look;

    public CharacterSelectionPlayer(Node seat)
    {
        this.seat = seat;
        IdAttribute.Bind(this, seat);
        seconds = new(banPlckTimeTxt);
        nameText.Style = nameText.Style with { Colour = Color.White };
        heroNameText.Text = "";
        seat.Visible = false;
        Lock.Visible = HeroPortrait.Visible = chatMessagesPopup.Visible = false;
    }

    public string Nickname { get; private set; } = "";
    public string ShownName => nameText.Text;
    public int HeroIndex { get; private set; } = -1;
    public bool IsLocked => Lock.Visible;

    /// <summary>Whether the player is disconnected or hasn't joined yet.</summary>
    public bool IsAway { set => seat.Alpha = value ? .5f : 1; }

    /// <param name="ladder">the player's number on the ladder, where nobody has a name; otherwise 0</param>
    /// <param name="inTurns">whether players choose in turns</param>
    public void SetPlayerInfo(RuntimePlayer who, bool isOwner, int ladder, bool inTurns)
    {
        if (ReferenceEquals(who, player)) return;
        if (player?.UserId != who.UserId || player?.Nickname != who.Nickname)
        {
            string nickname = who.Nickname ?? "";
            string shown = ladder > 0 ? MenuManager.Localization("天梯玩家") + Numbers.Format(ladder)
                : RichText.Escape(nickname);
            SetName(nickname, shown, isOwner);
        }
        player = who;
        SetHero(who.HeroIndex, who.HeroPrototype, who.Lock);
        UpdateBanPick(isOwner, inTurns && who.IsBanPick, (int)who.BanPickTime);
    }

    public void SetBotInfo(in RuntimePlayerData who)
    {
        bool isShown = player == null && seat.Visible;
        if (isShown && bot.Hero == who.HeroIndex && bot.IsLocked == who.Lock && bot.Name.Equals(who.Nickname)) return;
        player = null;
        bot = (who.HeroIndex, who.Lock, who.Nickname);
        SetName("", RichText.Escape(who.Nickname.ToString()), isOwner: false);
        SetHero(who.HeroIndex, who.HeroPrototype, who.Lock);
        UpdateBanPick(false, false, 0);
    }

    void SetName(string nickname, string shown, bool isOwner)
    {
        Nickname = nickname;
        seat.Visible = true;
        heroSelectFrame.Visible = true;
        ownerHeroSelectFrame.Visible = isOwner;
        nameText.Text = isOwner ? $"<color=#FED702>{shown}</color>" : shown;
    }

    void SetHero(int hero, AssetRef<EntityPrototype> prototype, bool isLocked)
    {
        HeroIndex = hero;
        bool has = hero >= 0 && hero < GameData.Heroes.Length;
        Lock.Visible = has && isLocked;
        if (has == HeroPortrait.Visible && prototype.Equals(look)) return;
        look = prototype;
        HeroPortrait.Visible = has;
        heroNameText.Text = has ? MenuManager.Localization(GameData.Heroes[hero].HeroName) : "";
        if (!has) return;
        HeroPortrait.Look = "bust/" + (HeroLooks.FindDrawing(prototype.Id) ?? GameData.Heroes[hero].Folder);
        seat.Scene!.App.Tweens.Run(HeroPortrait, .25f, t => HeroPortrait.Scale = .8f + .2f * t, Ease.OutBack);
    }

    void UpdateBanPick(bool isOwner, bool isTurn, int left)
    {
        (selected.Visible, ownerSelected.Visible) = (isTurn && !isOwner, isTurn && isOwner);
        unSelectedAvatarHighlight.Visible = isTurn && !HeroPortrait.Visible;
        unSelectedAvatar.Visible = !isTurn && !HeroPortrait.Visible;
        if (isTurn && left > 0) seconds.Show(left);
        else seconds.Clear();
    }

    public void ShowChatMessagesPopup(string text)
    {
        var calls = seat.Scene!.App.Scheduler;
        chatMessagesPopup.Text = text;
        chatMessagesPopup.Visible = true;
        seat.ToFront();
        calls.Cancel(chatMessagesPopup);
        calls.After(chatMessagesPopup, ChatTime, () => chatMessagesPopup.Visible = false);
    }
}

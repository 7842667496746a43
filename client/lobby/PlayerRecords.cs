using Velmora.Client.Heroes;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// What the player tells the match: that they are ready, and their hero with skin and heirlooms. They see their choice at once. As soon as the match
/// has heard it, the match is right: it gives no hero to two players of a team.
/// </summary>
/// <param name="isKnown">a server knows who the player is, and only has to hear what they choose</param>
public sealed class PlayerRecords(Session session, Preferences preferences, bool isKnown = false)
{
    readonly Dictionary<int, RuntimePlayer> sent = [];

    static UserManager Player => UserManager.Instance;

    /// <summary>Returns what the player chose last, until the match has heard it; then the match's record.</summary>
    public RuntimePlayer? Of(int slot)
    {
        var held = session.Verified.GetPlayerData(slot);
        if (!session.IsSendingRecord || !sent.TryGetValue(slot, out var own)) return held;
        return held == null ? own : own with { IsBanPick = held.IsBanPick, BanPickTime = held.BanPickTime };
    }

    /// <summary>Tells a match on this machine who the player is. In all others the server does.</summary>
    public void SendFirst()
    {
        foreach (int slot in session.LocalSlots) Send(slot, New());
    }

    /// <summary>Confirms that the player is ready for this match.</summary>
    public void Confirm()
    {
        foreach (int slot in session.LocalSlots)
            if (Of(slot) is { IsConfirmStartGame: false } player) Send(slot, player with { IsConfirmStartGame = true });
    }

    /// <param name="hero">-1: the same as before</param>
    /// <param name="skin">0: none; null: the one that the hero always wears</param>
    public void Choose(int hero, bool isLock, int? skin = null)
    {
        foreach (int slot in session.LocalSlots)
        {
            var player = Of(slot) ?? New();
            int chosen = hero == -1 ? player.HeroIndex : hero;
            if (player.Lock && chosen != player.HeroIndex) return;
            Send(slot, WithHero(player, chosen, skin, isLock));
        }
    }

    /// <summary>Changes the hero in practice, where that is possible at any time.</summary>
    public void SwitchHero(int hero) => Each(player => WithHero(player, hero, null, isLock: true));

    public int GetHeirloomSet(string hero) => HeirloomSets.GetSelectedSet(hero, preferences);

    /// <summary>Gives the hero another set of heirlooms.</summary>
    public void SelectHeirloomSet(string hero, int page)
    {
        HeirloomSets.SelectSet(hero, page, preferences);
        Each(player => Wear(player, hero));
    }

    void Each(Func<RuntimePlayer, RuntimePlayer> change)
    {
        foreach (int slot in session.LocalSlots)
            if (Of(slot) is { } player) Send(slot, change(player));
    }

    RuntimePlayer New() => new()
    {
        Nickname = Player.UserName, UserId = Player.ObjectId.Length > 0 ? Player.ObjectId : LobbySystem.BotUserId,
        TeamID = GameLobby.Instance.Side, AvatrUrl = Player.Avatar
    };

    RuntimePlayer WithHero(RuntimePlayer player, int index, int? skin, bool isLock)
    {
        player = player with { AvatrUrl = Player.Avatar, Lock = isLock, IsConfirmStartGame = false };
        if (index < 0 || index >= GameData.Heroes.Length) return player;
        var hero = GameData.Heroes[index];
        return Wear(player with { HeroIndex = index, HeroName = hero.HeroName, HeroPrototype = Look(hero, skin) }, hero.HeroName);
    }

    static AssetRef<EntityPrototype> Look(HeroInfo hero, int? chosen)
    {
        int skin = chosen ?? HeroCollection.GetSelectedSkin(hero);
        return skin >= 1 && skin <= hero.Skins.Length ? hero.Skins[skin - 1].Prototype : hero.Prototype;
    }

    RuntimePlayer Wear(RuntimePlayer player, string hero)
    {
        List<AttributeInfo> totals = [];
        if (Player.Gear.inheritPageInfos.Count > 0) HeirloomSets.GetInheritPageInfo(Player.Gear.inheritPageInfos[GetHeirloomSet(hero)].ids, out totals);
        return Heirlooms.ApplyTo(player, totals);
    }

    void Send(int slot, RuntimePlayer player)
    {
        sent[slot] = player;
        session.SendRecord(slot, isKnown ? ChoiceOf(player) : player);
    }

    PlayerChoice ChoiceOf(RuntimePlayer player)
    {
        var hero = GameData.Heroes.ElementAtOrDefault(player.HeroIndex);
        return new()
        {
            HeroIndex = player.HeroIndex, Lock = player.Lock, IsConfirmStartGame = player.IsConfirmStartGame,
            Skin = hero == null ? 0 : 1 + Array.FindIndex(hero.Skins, skin => skin.Prototype.Equals(player.HeroPrototype)),
            Page = hero == null ? 0 : GetHeirloomSet(hero.HeroName)
        };
    }
}

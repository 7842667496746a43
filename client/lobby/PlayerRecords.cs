using Velmora.Client.Heroes;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Lobby;

/// <summary>
/// Sends the player's choices to a match: whether they are ready, and their hero with skin and heirlooms. Screens show
/// each choice at once. When the match has received the choice, they show the record of the match. That record may
/// contain another hero, because two team mates can't have the same one.
/// </summary>
/// <param name="isKnown">whether the match runs on a server, which adds the player's profile to their choices</param>
public sealed class PlayerRecords(Session session, Preferences preferences, bool isKnown = false)
{
    readonly Dictionary<int, RuntimePlayer> sentRecords = [];

    static UserManager Player => UserManager.Instance;

    /// <summary>Returns the player's last choice until the match has received it, then the match's record.</summary>
    public RuntimePlayer? Find(int slot)
    {
        var matchRecord = session.Verified.GetPlayerData(slot);
        if (!session.IsSendingRecord || !sentRecords.TryGetValue(slot, out var sentRecord)) return matchRecord;
        return matchRecord == null ? sentRecord : sentRecord with { IsBanPick = matchRecord.IsBanPick,
            BanPickTime = matchRecord.BanPickTime };
    }

    /// <summary>
    /// Sends the player's profile to a match on this device. In all other matches, the server adds the profile.
    /// </summary>
    public void SendProfile()
    {
        foreach (int slot in session.LocalSlots) Send(slot, CreateRecord());
    }

    /// <summary>Confirms that the player is ready for this match.</summary>
    public void Confirm()
    {
        foreach (int slot in session.LocalSlots)
            if (Find(slot) is { IsConfirmStartGame: false } player)
                Send(slot, player with { IsConfirmStartGame = true });
    }

    /// <param name="hero">-1 keeps the current hero</param>
    /// <param name="skin">0 for none; null for the skin that the player has selected for this hero</param>
    public void Choose(int hero, bool isLock, int? skin = null)
    {
        foreach (int slot in session.LocalSlots)
        {
            var player = Find(slot) ?? CreateRecord();
            int heroIndex = hero == -1 ? player.HeroIndex : hero;
            if (player.Lock && heroIndex != player.HeroIndex) return;
            Send(slot, WithHero(player, heroIndex, skin, isLock));
        }
    }

    /// <summary>Changes the hero in practice, where players can do this at any time.</summary>
    public void SwitchHero(int hero) => UpdateAll(player => WithHero(player, hero, null, isLock: true));

    public int GetHeirloomSet(string hero) => HeirloomSets.GetSelectedSet(hero, preferences);

    /// <summary>Selects the set of heirlooms that the hero uses.</summary>
    public void SelectHeirloomSet(string hero, int page)
    {
        HeirloomSets.SelectSet(hero, page, preferences);
        UpdateAll(player => WithHeirlooms(player, hero));
    }

    void UpdateAll(Func<RuntimePlayer, RuntimePlayer> change)
    {
        foreach (int slot in session.LocalSlots)
            if (Find(slot) is { } player) Send(slot, change(player));
    }

    RuntimePlayer CreateRecord()
    {
        string userId = Player.ObjectId.Length > 0 ? Player.ObjectId : LobbySystem.BotUserId;
        return new()
        {
            Nickname = Player.UserName, UserId = userId, TeamID = GameLobby.Instance.Side, AvatrUrl = Player.Avatar
        };
    }

    RuntimePlayer WithHero(RuntimePlayer player, int index, int? skin, bool isLock)
    {
        // The match keeps a confirmation even if a later record has none.
        player = player with { AvatrUrl = Player.Avatar, Lock = isLock, IsConfirmStartGame = false };
        if (index < 0 || index >= GameData.Heroes.Length) return player;
        var hero = GameData.Heroes[index];
        var updatedPlayer =
            player with { HeroIndex = index, HeroName = hero.HeroName, HeroPrototype = GetPrototype(hero, skin) };
        return WithHeirlooms(updatedPlayer, hero.HeroName);
    }

    static AssetRef<EntityPrototype> GetPrototype(HeroInfo hero, int? requestedSkin)
    {
        int skin = requestedSkin ?? HeroCollection.GetSelectedSkin(hero);
        return skin >= 1 && skin <= hero.Skins.Length ? hero.Skins[skin - 1].Prototype : hero.Prototype;
    }

    RuntimePlayer WithHeirlooms(RuntimePlayer player, string hero)
    {
        List<AttributeInfo> totals = [];
        if (Player.Heirlooms.inheritPageInfos.Count > 0)
            HeirloomSets.GetInheritPageInfo(Player.Heirlooms.inheritPageInfos[GetHeirloomSet(hero)].ids,
                out totals);
        return Heirlooms.ApplyTo(player, totals);
    }

    void Send(int slot, RuntimePlayer player)
    {
        sentRecords[slot] = player;
        session.SendRecord(slot, isKnown ? ToChoice(player) : player);
    }

    PlayerChoice ToChoice(RuntimePlayer player)
    {
        var hero = GameData.Heroes.ElementAtOrDefault(player.HeroIndex);
        return new()
        {
            HeroIndex = player.HeroIndex, Lock = player.Lock, IsConfirmStartGame = player.IsConfirmStartGame,
            Skin = hero == null
                ? 0 : 1 + Array.FindIndex(hero.Skins, skin => skin.Prototype.Equals(player.HeroPrototype)),
            Page = hero == null ? 0 : GetHeirloomSet(hero.HeroName)
        };
    }
}

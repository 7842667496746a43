using Velmora.Client.Lobby;
using Velmora.Screen.Text;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Messages between players, and announcements of the match.</summary>
public sealed partial class GameManager
{
    const string TeamMateColour = "#92CDFF", OpponentColour = "#FF5D3C";

    /// <summary>Heroes whose players the local player has muted.</summary>
    public readonly List<EntityRef> Estoppel = [];

    /// <summary>
    /// Whether the player has entered a match with strangers, and without friends. Decided at the start, because the
    /// lobby forgets the match's players as soon as it is over, while they still chat.
    /// </summary>
    readonly bool isAmongStrangers = GameLobby.Instance.State
        is LobbyState.Match { Activity.IsTeam: false, Mode: var mode }
        && MatchMode.Of(mode).Opponents == Opponents.Strangers;

    void SubscribeToEvents()
    {
        var events = MatchSimulation.Session!.Events;
        events.Subscribe<EventMessageBroadcast>(this, e => OnMessageBroadcast(e));
        events.Subscribe<EventChangePlayerAITakeoverStatus>(this, e => OnChangePlayerAITakeoverStatus(e));
        events.Subscribe<EventSurrender>(this, e => OnSurrender(e));
        events.Subscribe<EventSurrenderMessage>(this, e => OnSurrenderMessage(e));
        events.Subscribe<EventHangUpPrompt>(this, e => OnHangUpPrompt(e));
        events.Subscribe<EventRaise>(this, e => OnRaise(e));
        _ = SubscribeToChat();
    }

    /// <summary>
    /// Subscribes to chat messages. Signing in may take longer than the start of the match, or even the whole match.
    /// </summary>
    async Task SubscribeToChat()
    {
        await LoginManager.PlayerLoaded;
        if (!IsDestroyed) await TapChatAPI.Instance.AddListener(OnOthersMessage);
    }

    /// <summary>Shows a private message. Also called after the match, until another screen subscribes.</summary>
    public void OnOthersMessage(string conversation, FriendRecord friend, string content, long timestamp)
    {
        if (ChatRoom.Of(conversation) != null || IsDestroyed || UserManager.Instance.HasBlocked(friend.User.Id)) return;
        signalView?.ShowFriendMessage(friend.User.Id, friend.User.Nickname, content, isReply: false);
    }

    /// <summary>Sends a private message that the player has written.</summary>
    public void OnOwnMessage(string userId, string content) => TapChatAPI.Instance.SendChat(userId, content);

    static bool HasUnit(Frame frame, EntityRef hero) => frame.Has<CharacterData>(hero);

    static int TeamOf(Frame frame, EntityRef hero) => frame.Get<CharacterData>(hero).TeamID;

    public static string HeroNameOf(Frame frame, EntityRef hero) =>
        MenuManager.Localization(frame.Assets.Find(frame.Get<PlayerData>(hero).Info)?.HeroName ?? "");

    /// <summary>Returns the names of a player and their hero, as chat and announcements show them.</summary>
    static string FullNameOf(Frame frame, EntityRef hero) => $"{NameOf(frame, hero)}-{HeroNameOf(frame, hero)}";

    /// <summary>Shows a signal, chat message or emoticon that a hero's player has sent in this match.</summary>
    void OnMessageBroadcast(in EventMessageBroadcast e)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (!HasUnit(frame, GetLocalPlayer()) || !HasUnit(frame, e.Owner)) return;
        bool isSameTeam = TeamOf(frame, GetLocalPlayer()) == TeamOf(frame, e.Owner);
        bool isToAllPlayers = e.InputMessage.TeamType == (int)InputMessageTeamType.All;
        if (!isToAllPlayers && !isSameTeam) return;
        ShowMessage(frame, e.Owner, e.InputMessage, isSameTeam, isToAllPlayers);
    }

    void ShowMessage(Frame frame, EntityRef owner, in InputMessageData message, bool isSameTeam, bool isToAllPlayers)
    {
        if (signalView == null || Estoppel.Contains(owner)) return;
        if (UserManager.Instance.HasBlocked(frame.Get<PlayerData>(owner).UserId.ToString())) return;
        string portrait = "avatar/" + HeroLooks.GetDrawing(owner);
        switch ((InputMessageType)message.Type)
        {
            case InputMessageType.Attack: ShowSignal("attack", "发起进攻"); break;
            case InputMessageType.Defend: ShowSignal("defend", "开始撤退"); break;
            case InputMessageType.Gather: ShowSignal("gather", "请求集合"); break;
            case InputMessageType.QuickMessage when (uint)message.Index < (uint)QuickChatSet.quickMessageString.Length:
                ShowSignal("quick_" + message.Index, QuickChatSet.quickMessageString[message.Index]);
                break;
            case InputMessageType.Message:
                ShowText(frame, owner, message.Content.ToString(), isSameTeam, isToAllPlayers);
                break;
            case InputMessageType.Emoticon: signalView.ShowEmoticon(owner, message.Index); break;
        }

        void ShowSignal(string voice, string text)
        {
            PlaySignalVoice(voice);
            signalView.ShowQuickMessage(portrait, MenuManager.Localization(text));
        }
    }

    void PlaySignalVoice(string line) =>
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.CALL_VOICE, line), this);

    void ShowText(Frame frame, EntityRef owner, string content, bool isSameTeam, bool isToAllPlayers)
    {
        // In matches with strangers, new players don't see their team's chat.
        if (UserManager.Instance.isRookie && isAmongStrangers && isSameTeam && !IsLocalPlayer(owner, true)) return;
        string speaker = FullNameOf(frame, owner);
        if (isSameTeam)
            speaker = LocalizationUtil.AddRemark(speaker, MenuManager.Localization(isToAllPlayers ? "全体" : "我方"));
        string colour = isSameTeam ? TeamMateColour : OpponentColour;
        string maskedContent = RichText.Escape(SensitiveWordsManager.Mask(content));
        signalView!.ShowMessage($"<color={colour}>{speaker}{LocalizationUtil.Colon}</color>{maskedContent}");
    }

    /// <summary>
    /// Tells the player that a bot plays for somebody who has lost the connection, or that they are back.
    /// </summary>
    void OnChangePlayerAITakeoverStatus(in EventChangePlayerAITakeoverStatus e)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (!HasUnit(frame, GetLocalPlayer()) || !HasUnit(frame, e.Owner)) return;
        string change = MenuManager.Localization(e.IsAITakeover ? "断开连接" : "重新连接");
        // Both teams may have the same hero, so the portrait doesn't tell which player it is.
        signalView?.ShowQuickMessage("avatar/" + HeroLooks.GetDrawing(e.Owner), $"{NameOf(frame, e.Owner)}: {change}");
    }

    /// <summary>Tells the player that a team has surrendered.</summary>
    void OnSurrenderMessage(in EventSurrenderMessage e)
    {
        if (MatchSimulation.Predicted is not { } frame || !HasUnit(frame, GetLocalPlayer())) return;
        bool isOwnTeam = e.TeamID == TeamOf(frame, GetLocalPlayer());
        signalView?.ShowQuickMessage(null, MenuManager.Localization(isOwnTeam ? "我方投降认输" : "敌方投降认输"));
    }

    /// <summary>Tells the player how a team mate has voted on surrendering.</summary>
    void OnSurrender(in EventSurrender e)
    {
        if (MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame) return;
        if (!HasUnit(frame, GetLocalPlayer()) || !HasUnit(frame, e.Owner)) return;
        if (TeamOf(frame, GetLocalPlayer()) != e.TeamID) return;
        // The panel only shows how many players agree. The message also names the player.
        int voter = (int)frame.Get<PlayerData>(e.Owner).Index;
        bool agrees = frame.Global.Vote(e.TeamID).Results[voter] == SurrenderVotes.Agreed;
        string vote = MenuManager.Localization(agrees ? "投降" : "继续战斗");
        signalView?.ShowMessage($"<color={TeamMateColour}>{FullNameOf(frame, e.Owner)}</color>: {vote}");
    }

    /// <summary>Warns the player that their hero has been idle for too long.</summary>
    void OnHangUpPrompt(in EventHangUpPrompt e)
    {
        if (MatchSimulation.IsWatching) return;
        if (MatchMode.Of(MatchSimulation.ModeType).Opponents != Opponents.Strangers) return;
        if (e.UserId.ToString() == UserManager.Instance.ObjectId) Show("hangUpPrompt", true);
    }

    /// <summary>Tells the player that somebody has raised the stake of a ladder match.</summary>
    void OnRaise(in EventRaise e)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (!HasUnit(frame, GetLocalPlayer()) || !HasUnit(frame, e.Owner)) return;
        string sender = $"[{MenuManager.Localization("系统")}]{LocalizationUtil.Colon}";
        string colour = TeamOf(frame, GetLocalPlayer()) == TeamOf(frame, e.Owner) ? TeamMateColour : OpponentColour;
        string player = $"<color={colour}>{FullNameOf(frame, e.Owner)}</color>";
        string raise = $"{MenuManager.Localization("追加")} <color=#FED702>{e.RaiseCount}</color>";
        signalView?.ShowMessage($"{sender}{player} {raise}");
    }
}

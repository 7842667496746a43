using Velmora.Sim;
using Velmora.Simulation;

namespace Velmora.Client.Match;

/// <summary>A line of the kill feed that waits to be shown.</summary>
public readonly record struct KillMessageData(string Message, bool SameTeam, string LeftPortrait, string RightPortrait, EntityRef Owner, EntityRef Target);

/// <summary>Shows the kills, one after the other, and chooses for each what the herald says.</summary>
public sealed unsafe class MessagesGUI : Component
{
    const float InTime = .25f, StayTime = 1.5f, OutTime = .25f, MultiKillTime = 10;
    const int Shutdown = 4;

    static readonly string[] streaks =
    [
        EventAnnounceParam.KILLING_SPREE, EventAnnounceParam.DOMINATING, EventAnnounceParam.MEGA_KILL, EventAnnounceParam.UNSTOPPABLE,
        EventAnnounceParam.WICKED_SICK, EventAnnounceParam.MONSTER_KILL, EventAnnounceParam.GODLIKE, EventAnnounceParam.LEGENDARY,
    ];

    readonly Queue<KillMessageData> messages = [];
    Node KillMessage = null!;
    Widget KillingContainer = null!, MessageText = null!, LeftPortrait = null!, RightPortrait = null!;
    float multiKillingCountdown = -1;
    int multiKillingCount, lastContinuousKills;

    protected override void OnCreate()
    {
        KillMessage = Node.Find("KillMessage");
        (KillingContainer, MessageText) = (KillMessage.Find<Widget>("KillingContainer"), KillMessage.Find<Widget>("MessageText"));
        (LeftPortrait, RightPortrait) = (KillMessage.Find<Widget>("LeftPortrait"), KillMessage.Find<Widget>("RightPortrait"));
        MatchSimulation.Session!.Events.Subscribe<EventKillMessage>(this, e => ProcessKillMessage(e));
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void ProcessKillMessage(in EventKillMessage e)
    {
        if (MatchSimulation.Session!.Events.IsLate) return;
        messages.Enqueue(new(e.Text, e.TeamID == ForOfWar.Instance?.teamID, GetPortrait(e.Owner), GetPortrait(e.Target), e.Owner, e.Target));
    }

    static string GetPortrait(EntityRef entity)
    {
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(entity)) return "";
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        return unit.Type switch
        {
            UnitType.Hero => "avatar/" + HeroLooks.FolderOf(entity), UnitType.Minion => "minion",
            UnitType.Tower => unit.TeamID == ForOfWar.Instance?.teamID ? "tower" : "tower_foe", UnitType.Base => "mark_palace", _ => "",
        };
    }

    protected override void OnUpdate(float time)
    {
        if (!KillMessage.Visible && messages.TryDequeue(out var message))
        {
            Show(message);
            PlayAnnouncement(message);
        }
        if (multiKillingCountdown > 0) multiKillingCountdown -= time;
        else multiKillingCount = 0;
    }

    void Show(in KillMessageData message)
    {
        KillingContainer.Look = message.SameTeam ? "KillingContainerSprite" : "KilledContainerSprite";
        MessageText.Text = MenuManager.Localization(message.Message);
        (LeftPortrait.Look, RightPortrait.Look) = (message.LeftPortrait, message.RightPortrait);
        KillMessage.Visible = true;
        App.Tweens.Enter(KillMessage, InTime);
        App.Tweens.Run(KillMessage, OutTime, t => KillMessage.Alpha = 1 - t, wait: InTime + StayTime, then: () => KillMessage.Visible = false);
    }

    void Say(string line) => ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, line), this);

    void PlayAnnouncement(in KillMessageData message)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (GameManager.IsLocalPlayer(message.Owner, true))
        {
            if (!frame.Has<CharacterData>(message.Target)) return;
            if (frame.Get<CharacterData>(message.Target).Type == UnitType.Hero) SayOwnKill(frame, message.Owner);
            else SayOther(frame, message.Target);
        }
        else if (GameManager.IsLocalPlayer(message.Target, true))
        {
            if (frame.Has<Score>(message.Target) && lastContinuousKills > Shutdown)
            {
                Say(EventAnnounceParam.SHUTDOWN);
                lastContinuousKills = 0;
            }
            Say(EventAnnounceParam.YOU_BEEN_SLAIN);
        }
        else if (frame.Has<CharacterData>(message.Target)) SayOther(frame, message.Target);
    }

    void SayOwnKill(Frame frame, EntityRef me)
    {
        multiKillingCountdown = MultiKillTime;
        multiKillingCount++;
        ref var scores = ref frame.Global.TeamScores;
        if (scores[0].HeroKills + scores[1].HeroKills == 1)
        {
            Say(EventAnnounceParam.FIRST_BLOOD);
            return;
        }
        if (multiKillingCount == 2) Say(EventAnnounceParam.DOUBLE_KILL);
        else if (multiKillingCount == 3) Say(EventAnnounceParam.TRIPLE_KILL);
        if (!frame.Has<Score>(me)) return;
        lastContinuousKills = frame.Get<Score>(me).HeroContinuousKills;
        if (lastContinuousKills > 2) Say(streaks[Math.Min(lastContinuousKills - 3, streaks.Length - 1)]);
        else if (multiKillingCount <= 1) Say(EventAnnounceParam.YOU_SLAIN_ENEMY);
    }

    void SayOther(Frame frame, EntityRef victim)
    {
        ref readonly var unit = ref frame.Get<CharacterData>(victim);
        bool isOwn = unit.TeamID == GameManager.GetLocalEntityTeamID();
        if (unit.Type == UnitType.Hero) Say(isOwn ? EventAnnounceParam.AN_ALLY_SLAIN : EventAnnounceParam.AN_ENEMY_SLAIN);
        else if (unit.Type == UnitType.Tower) Say(isOwn ? EventAnnounceParam.TOWER_DESTROYED : EventAnnounceParam.DESTROY_TOWER);
    }
}

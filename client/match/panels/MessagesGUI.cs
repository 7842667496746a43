/*
 * Turns the kill events of a match into a banner with two portraits and a text, and into spoken
 * lines, one kill at a time. An event only adds a message to a queue. OnUpdate takes the next one
 * once the banner is hidden, lets PlayAnnouncement choose the lines, and then calls Show, which
 * reads the last line chosen. The closing tween of Show hides the banner, and so releases the next
 * message. The counters for multiple kills and streaks change when a message is taken from the
 * queue, not when its event arrives.
 */
using Velmora.Screen.Motion;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>A message of the kill feed that waits to be shown.</summary>
/// <param name="TeamID">the killer's team</param>
public readonly record struct KillMessageData(string Message, int TeamID, string LeftPortrait, string RightPortrait,
    EntityRef Owner, EntityRef Target)
{
    /// <summary>
    /// Whether the killer is on the viewer's current team. Spectators can change their team while the message waits.
    /// </summary>
    public bool SameTeam => TeamID == ForOfWar.Instance?.teamID;
}

/// <summary>Shows kills one after the other, and announces them.</summary>
public sealed unsafe class MessagesGUI : Component
{
    /// <summary>
    /// A message occupies the banner for .25 + 1.5 + .25 = 2 seconds, so the last of three
    /// simultaneous kills appears after about 4 seconds.
    /// </summary>
    const float InTime = .25f, StayTime = 1.5f, OutTime = .25f;

    /// <summary>Maximum seconds between two kills that are announced as a double or triple kill.</summary>
    const float MultiKillTime = 10;

    /// <summary>
    /// If the local hero dies after more kills in a row than this, the end of the streak is announced.
    /// </summary>
    const int ShutdownStreak = 4;

    /// <summary>The announcements for three and more kills in a row.</summary>
    static readonly string[] streaks =
    [
        EventAnnounceParam.KILLING_SPREE, EventAnnounceParam.DOMINATING,
        EventAnnounceParam.MEGA_KILL, EventAnnounceParam.UNSTOPPABLE,
        EventAnnounceParam.WICKED_SICK, EventAnnounceParam.MONSTER_KILL,
        EventAnnounceParam.GODLIKE, EventAnnounceParam.LEGENDARY,
    ];

    /// <summary>Returns the text of an announcement; null if it is only spoken.</summary>
    static string? FindAnnouncementText(string line) => line switch
    {
        EventAnnounceParam.FIRST_BLOOD => "第一抓", EventAnnounceParam.DOUBLE_KILL => "一扑两个",
        EventAnnounceParam.TRIPLE_KILL => "一筐三个", EventAnnounceParam.YOU_SLAIN_ENEMY => "你抓到一个",
        EventAnnounceParam.YOU_BEEN_SLAIN => "你该回窝了", EventAnnounceParam.KILLING_SPREE => "猎手出动",
        EventAnnounceParam.DOMINATING => "沙发之王", EventAnnounceParam.MEGA_KILL => "好大的猫掌",
        EventAnnounceParam.UNSTOPPABLE => "什么门都拦不住", EventAnnounceParam.WICKED_SICK => "比针还锋利",
        EventAnnounceParam.MONSTER_KILL => "厨房里有老虎", EventAnnounceParam.GODLIKE => "拜见猫神",
        EventAnnounceParam.LEGENDARY => "千古传奇，喵", EventAnnounceParam.DESTROY_TOWER => "敌方防御塔塌了",
        EventAnnounceParam.TOWER_DESTROYED => "我方防御塔塌了",
        _ => null
    };

    const string TowerPortrait = "tower";

    readonly Queue<KillMessageData> messages = [];
    /// <summary>
    /// ApplyTeamColours reads this on later frames too, while the banner is visible. TryDequeue
    /// resets it to its default if the queue is empty, but that happens only while the banner is
    /// hidden.
    /// </summary>
    KillMessageData shownMessage;
    string lastAnnouncement = "";
    Node KillMessage = null!;
    Widget KillingContainer = null!, MessageText = null!, LeftPortrait = null!, RightPortrait = null!;
    float multiKillingCountdown = -1;                   // seconds within which another kill makes a multiple kill
    int multiKillingCount;                              // kills of the local hero in quick succession
    int lastContinuousKills;                            // kills of the local hero without dying, at its last kill

    protected override void OnCreate()
    {
        KillMessage = Node.Find("KillMessage");
        KillingContainer = KillMessage.Find<Widget>("KillingContainer");
        MessageText = KillMessage.Find<Widget>("MessageText");
        LeftPortrait = KillMessage.Find<Widget>("LeftPortrait");
        RightPortrait = KillMessage.Find<Widget>("RightPortrait");
        MatchSimulation.Session!.Events.Subscribe<EventKillMessage>(this, e => ProcessKillMessage(e));
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    /// <summary>
    /// Looks up the portraits when the event arrives, so that a waiting message doesn't need its
    /// entities for them. PlayAnnouncement still reads the target's data when the message has its
    /// turn.
    /// </summary>
    void ProcessKillMessage(in EventKillMessage e) =>
        messages.Enqueue(new(e.Text, e.TeamID, GetPortrait(e.Owner), GetPortrait(e.Target), e.Owner, e.Target));

    static string GetPortrait(EntityRef entity)
    {
        // Without a frame or the unit's data, the portrait's name is empty, and the message is
        // queued all the same.
        if (MatchSimulation.Predicted is not { } frame || !frame.Has<CharacterData>(entity)) return "";
        ref readonly var unit = ref frame.Get<CharacterData>(entity);
        return unit.Type switch
        {
            UnitType.Hero => "avatar/" + HeroLooks.GetDrawing(entity), UnitType.Minion => "minion",
            UnitType.Tower => TowerPortrait, UnitType.Base => "mark_palace", _ => "",
        };
    }

    protected override void OnUpdate(float time)
    {
        if (KillMessage.Visible) ApplyTeamColours();
        else if (messages.TryDequeue(out shownMessage))
        {
            // Show displays the text of the last line that PlayAnnouncement has announced.
            lastAnnouncement = "";
            PlayAnnouncement(shownMessage);
            Show(shownMessage);
        }
        // Each kill of a hero by the local player sets the countdown back to 10 seconds. Kills
        // shown at 0, 8 and 16 seconds therefore make a triple kill, although the first and the
        // last are more than 10 seconds apart.
        if (multiKillingCountdown > 0) multiKillingCountdown -= time;
        else multiKillingCount = 0;
    }

    /// <summary>Colours the message for the viewer's team.</summary>
    void ApplyTeamColours()
    {
        bool isOwnTeam = shownMessage.SameTeam;
        KillingContainer.Look = isOwnTeam ? "KillingContainerSprite" : "KilledContainerSprite";
        LeftPortrait.Look = GetPortraitLook(shownMessage.LeftPortrait, isOwnTeam);
        RightPortrait.Look = GetPortraitLook(shownMessage.RightPortrait, !isOwnTeam);

        // Only a tower has a different picture for the opponents. The right portrait gets the
        // opposite team value, because the victim is taken to be on the team that didn't score the
        // kill.
        static string GetPortraitLook(string portrait, bool isOwnTeam) =>
            portrait == TowerPortrait && !isOwnTeam ? "tower_foe" : portrait;
    }

    void Show(in KillMessageData message)
    {
        ApplyTeamColours();
        string? announcement = FindAnnouncementText(lastAnnouncement);
        MessageText.Text = MenuManager.Localization(announcement ?? message.Message);
        // An announcement's text has the full size, the event's own text 70 percent of it.
        float size = announcement != null ? 1 : .7f;
        KillMessage.Visible = true;
        // OutBack overshoots 1 before it settles, so the opacity is capped. The scale shrinks from
        // 1.5 times the size and dips below its final value: t = 1.1 gives .95 times the size.
        App.Tweens.Run(KillMessage, InTime, t =>
        {
            KillMessage.Alpha = Math.Min(t, 1);
            KillMessage.Scale = size * (1.5f - .5f * t);
        }, Ease.OutBack);
        // Starts 1.75 seconds after the call, so it doesn't compete with the first tween for the
        // opacity. OnUpdate takes no further message until this tween has hidden the node.
        App.Tweens.Run(KillMessage, OutTime, t => KillMessage.Alpha = 1 - t, delay: InTime + StayTime,
            onEnd: () => KillMessage.Visible = false);
    }

    void Announce(string line)
    {
        lastAnnouncement = line;
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.ANNOUNCE_VOICE, line), this);
    }

    /// <summary>
    /// Distinguishes whether the local player is the killer, the victim or neither. Without a
    /// frame, or without data of a target that it needs, nothing is announced, and Show uses the
    /// event's text.
    /// </summary>
    void PlayAnnouncement(in KillMessageData message)
    {
        if (MatchSimulation.Predicted is not { } frame) return;
        if (GameManager.IsLocalPlayer(message.Owner, true))
        {
            if (!frame.Has<CharacterData>(message.Target)) return;
            if (frame.Get<CharacterData>(message.Target).Type == UnitType.Hero) AnnounceOwnKill(frame, message.Owner);
            else AnnounceOtherKill(frame, message.Target);
        }
        else if (GameManager.IsLocalPlayer(message.Target, true))
        {
            // Needs at least five kills, as counted at the hero's last kill. SHUTDOWN is announced
            // first, so that the banner shows the text of YOU_BEEN_SLAIN. Clearing the count keeps
            // the next death from ending the same streak again.
            if (frame.Has<Score>(message.Target) && lastContinuousKills > ShutdownStreak)
            {
                Announce(EventAnnounceParam.SHUTDOWN);
                lastContinuousKills = 0;
            }
            Announce(EventAnnounceParam.YOU_BEEN_SLAIN);
        }
        else if (frame.Has<CharacterData>(message.Target)) AnnounceOtherKill(frame, message.Target);
    }

    void AnnounceOwnKill(Frame frame, EntityRef localHero)
    {
        multiKillingCountdown = MultiKillTime;
        multiKillingCount++;
        ref var scores = ref frame.Global.TeamScores;
        // Both teams together have one kill, so no other line applies. The return leaves the
        // streak as it was, but the kill already counts towards a double kill.
        if (scores[0].HeroKills + scores[1].HeroKills == 1)
        {
            Announce(EventAnnounceParam.FIRST_BLOOD);
            return;
        }
        // A streak can add a second line: a third quick kill that is also the third without dying
        // announces TRIPLE_KILL, then KILLING_SPREE, and the banner shows the text of the latter.
        if (multiKillingCount == 2) Announce(EventAnnounceParam.DOUBLE_KILL);
        else if (multiKillingCount == 3) Announce(EventAnnounceParam.TRIPLE_KILL);
        if (!frame.Has<Score>(localHero)) return;
        lastContinuousKills = frame.Get<Score>(localHero).HeroContinuousKills;
        // Three kills in a row give index 0, ten give index 7, and longer streaks repeat that last
        // entry. The plain line for a kill is left out after a double or triple kill.
        if (lastContinuousKills > 2) Announce(streaks[Math.Min(lastContinuousKills - 3, streaks.Length - 1)]);
        else if (multiKillingCount <= 1) Announce(EventAnnounceParam.YOU_SLAIN_ENEMY);
    }

    void AnnounceOtherKill(Frame frame, EntityRef victim)
    {
        ref readonly var unit = ref frame.Get<CharacterData>(victim);
        // This is the victim's team, whereas SameTeam looks at the killer's. Units other than
        // heroes and towers get no line.
        bool isOwnTeam = unit.TeamID == GameManager.GetLocalEntityTeamID();
        if (unit.Type == UnitType.Hero)
            Announce(isOwnTeam ? EventAnnounceParam.AN_ALLY_SLAIN : EventAnnounceParam.AN_ENEMY_SLAIN);
        else if (unit.Type == UnitType.Tower)
            Announce(isOwnTeam ? EventAnnounceParam.TOWER_DESTROYED : EventAnnounceParam.DESTROY_TOWER);
    }
}

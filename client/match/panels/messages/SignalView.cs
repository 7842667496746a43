using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>
/// All messages between players during a match. This part of the class contains the three signals at the edge of the
/// screen, and sends all messages of the local player.
/// </summary>
public sealed partial class SignalView()
    : Panel("messages", "quickMessage", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayBackReturnSound())
{
    /// <summary>
    /// Seconds for which the signals are disabled after the player has sent one, and the message panel after an
    /// emoticon.
    /// </summary>
    const float btnTime = 5, msgBtnTime = 3;
    const int NoIndex = -1;

    /// <summary>
    /// Keys for the three signals. W, A, S and D aren't used, because players who press them to walk would send signals
    /// by mistake.
    /// </summary>
    static readonly Key[] signalKeys = [Key.Z, Key.X, Key.C];

    Widget[] signals = [];
    ButtonPause signalPause = null!, emoticonPause = null!;

    protected override void OnCreate()
    {
        signals =
            [Node.Find<Widget>("attackSignal"), Node.Find<Widget>("defendSignal"), Node.Find<Widget>("gatherSignal")];
        for (int i = 0; i < signals.Length; i++)
        {
            var type = (InputMessageType)i;             // the signals have the order of this enum
            signals[i].Clicked += () => SendSignal(type);
            signals[i].Attach(new ButtonEffect());
            signals[i].Visible = !MatchSimulation.IsWatching;
        }
        signalPause = new(btnTime, signals, [.. signals.Select(b => b.Find<Widget>("btnCdMask"))]);
        MatchSimulation.Session!.Events.Subscribe<EventGameEnded>(this, _ =>
        {
            foreach (var button in signals) button.Visible = false;
        });
        BuildPanel();
    }

    protected override void OnDestroy() => MatchSimulation.Session?.Events.Unsubscribe(this);

    void SendSignal(InputMessageType type)
    {
        SendMessage(type);
        signalPause.Start();
    }

    void SendQuickMessage(int id)
    {
        SendMessage(InputMessageType.QuickMessage, id);
        Close();
    }

    void SendEmoticon(int id)
    {
        var localHero = GameManager.GetLocalPlayer();
        bool isDead = MatchSimulation.Predicted is { } frame && frame.Has<CharacterData>(localHero)
            && frame.Get<CharacterData>(localHero).IsDead;
        if (!isDead)
        {
            SendMessage(InputMessageType.Emoticon, id, scope: InputMessageTeamType.All);
            emoticonPause.Start();
        }
        Close();
    }

    void SendMessage(InputMessageType type, int index = NoIndex, string content = "",
        InputMessageTeamType scope = InputMessageTeamType.Same)
    {
        if (MatchSimulation.ModeType == MatchModeType.Practice && type != InputMessageType.Emoticon) return;
        var message = new InputMessageData
        {
            Index = index, TeamType = (int)scope, Type = (int)type, IsEnabled = true, Content = content,
        };
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.SEND_MESSAGE, message), this);
    }

    protected override void OnUpdate(float time)
    {
        for (int i = 0; i < signals.Length; i++)
            if (App.Keys.IsPressed(signalKeys[i]) && signals[i] is { IsShown: true, IsActive: true } signal)
                signal.Click();
        signalPause.Update(time);
        emoticonPause.Update(time);
        PlaceLines();
    }
}

using Velmora.Client.Core;
using Velmora.Simulation;

namespace Velmora.Client.Match;

// What the coordinator asks of panels that the match doesn't have yet.

/// <summary>Tells everybody the player's settings; as long as there is no panel to change them, the usual ones.</summary>
public sealed class SettingView : Component
{
    static readonly (string Name, float Value)[] usual =
    [
        (EventTypeName.MUSIC_VALUE_SLIDER, 1), (EventTypeName.CHANGE_PORTRAIT_LOCK, 0), (EventTypeName.CHANGE_AUTO_ATTACK_MODE, 2), (EventTypeName.CHANGE_ATTACK_INDICATOR, 1),
        (EventTypeName.CHANGE_ANALOG_MODE, 0), (EventTypeName.CHANGE_ATTACK_FIXED, 1), (EventTypeName.CHANGE_DRAG_FIELD_SENSITIVITY, 1),
    ];

    public void Init()
    {
        foreach (var (name, value) in usual) ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, new FloatData(value)), this);
    }
}

/// <summary>The vote to surrender.</summary>
public sealed class SurrenderView : Component
{
    /// <summary>The team has to wait before it may vote again.</summary>
    public bool isCd;

    public void InitiateSurrender(Frame frame, int team, int player) { }
    public void UpdateCountDown(Frame frame, int team) { }
}

/// <summary>Raises the stake of a ladder match in its first seconds.</summary>
public sealed class RaiseView : Component
{
    public void Show() { }
    public void Hide(bool playSound) { }
}

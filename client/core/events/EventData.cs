using Velmora.Engine;

namespace Velmora.Client.Core;

/// <summary>A switch's new state.</summary>
public sealed class BoolData(bool value) { public bool value = value; }

/// <summary>A slider's or setting's new value, or a number such as a commodity's index.</summary>
public sealed class FloatData(float value) { public float value = value; }

/// <summary>Several numbers in a fixed order.</summary>
public sealed class IntListData(params List<int> values) { public List<int> values = values; }

/// <summary>A voice line and the hero that speaks it.</summary>
public sealed class PlayVoiceoverEventData(FeedbackPlayer voiceFeedbacks, EntityRef entity)
{
    public FeedbackPlayer voiceFeedbacks = voiceFeedbacks;
    public EntityRef entity = entity;
}

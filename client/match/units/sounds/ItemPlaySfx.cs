using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The sound of a skill object that comes later than its skill, or without one. The local hero's are heard where he stands.</summary>
public sealed unsafe class ItemPlaySfx : Component
{
    /// <summary>Some come in showers, each from a thing of its own.</summary>
    static readonly PerGame<Pitches> pitches = new(static () => new());

    EntityView View => (EntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<ItemPlaySfx, EventPlayAudioEffect>(e => e.Item, (me, e) => me.Play(e.SfxOnCreate));

    void Play(AssetRef<AudioPlaybackData> sound)
    {
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null || frame.Assets.Find(sound) is not { } known) return;
        bool isOwn = GameManager.IsLocalPlayer(item->Owner, true);
        var source = isOwn ? GameManager.GetEntityTransform(item->Owner) ?? View : View;
        App.Sound.Play(known.Name, place: View.World.Heard(source.Ground), pitch: pitches.Value.Next(),
            kind: isOwn ? SoundKind.Own : SoundKind.Around);
    }
}

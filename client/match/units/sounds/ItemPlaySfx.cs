using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Plays the sounds that skill objects request themselves, for example because they appear later than their skill.
/// Sounds of the local hero's objects come from the hero's position.
/// </summary>
public sealed unsafe class ItemPlaySfx : Component
{
    /// <summary>Shared, because many objects may play the same sound at once.</summary>
    static readonly PerGame<PitchVariation> pitches = new(static () => new());

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ItemPlaySfx, EventPlayAudioEffect>(e => e.Item, (component, e) => component.Play(e.SfxOnCreate));

    void Play(AssetRef<AudioPlaybackData> sound)
    {
        if (View.Frame is not { } frame) return;
        var item = frame.Find<ItemData>(View.Entity);
        if (item == null || frame.Assets.Find(sound) is not { } audio) return;
        bool isOwn = GameManager.IsLocalPlayer(item->Owner, true);
        var source = isOwn ? GameManager.GetEntityTransform(item->Owner) ?? View : View;
        float pitch = pitches.Value.Next();
        App.Sound.Play(audio.Name, position: View.World.ToSoundPosition(source.Ground), pitch: pitch,
            kind: isOwn ? SoundKind.Own : SoundKind.Around);
    }
}

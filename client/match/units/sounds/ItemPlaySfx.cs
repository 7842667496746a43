using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Plays sounds of skill objects that come later than their skill, or without one. Those of the local hero come from
/// where it stands.
/// </summary>
public sealed unsafe class ItemPlaySfx : Component
{
    /// <summary>Shared, because many objects may play the same sound at once.</summary>
    static readonly PerGame<Pitches> pitches = new(static () => new());

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ItemPlaySfx, EventPlayAudioEffect>(e => e.Item, (component, e) => component.Play(e.SfxOnCreate));

    void Play(AssetRef<AudioPlaybackData> sound)
    {
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null
            || frame.Assets.Find(sound) is not { } known) return;
        bool isOwn = GameManager.IsLocalPlayer(item->Owner, true);
        var source = isOwn ? GameManager.GetEntityTransform(item->Owner) ?? View : View;
        App.Sound.Play(known.Name, place: View.World.ToSoundPosition(source.Ground), pitch: pitches.Value.Next(),
            kind: isOwn ? SoundKind.Own : SoundKind.Around);
    }
}

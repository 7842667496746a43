using Velmora.Screen.Sound;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The sound of a skill object that comes later than its skill, or without one. The local hero's are heard where he stands.</summary>
public sealed unsafe class ItemPlaySfx : Component
{
    /// <summary>Some come in showers.</summary>
    const float PitchSpread = .06f;

    EntityView View => (EntityView)Node;

    internal static void Hear(UnitEvents events) => events.To<ItemPlaySfx, EventPlayAudioEffect>(e => e.Item, (me, e) => me.Play(e.SfxOnCreate));

    void Play(AssetRef<AudioPlaybackData> sound)
    {
        if (View.Frame is not { } frame || frame.Find<ItemData>(View.Entity) is var item && item == null || frame.Assets.Find(sound) is not { } known) return;
        bool isOwn = GameManager.IsLocalPlayer(item->Owner, true);
        var source = isOwn ? GameManager.GetEntityTransform(item->Owner) ?? View : View;
        App.Sound.Play(known.Name, place: View.World.Heard(source.Ground), pitch: PitchSpread * (Random.Shared.NextSingle() * 2 - 1),
            kind: isOwn ? SoundKind.Own : SoundKind.Around);
    }
}

/*
 * Turns events of a unit into clips at its position. Subscribe routes them to the owner's
 * component, where Play drops unwanted ones. Recall uses a source that the component keeps, so
 * that a later event or OnDestroy can stop it.
 */
using Velmora.Screen.Sound;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Plays the sounds that all heroes share, such as for a new level, a recall, healing or a purchase.</summary>
public sealed unsafe class PlayCommonSfx : Component
{
    AudioSource recallAudioSource = null!;

    EntityView View => (EntityView)Node;

    internal static void Subscribe(UnitEvents events)
    {
        events.Route<PlayCommonSfx, EventPlayCommonSfx>(e => e.Owner, (component, e) => component.Play(e.SfxType));
        events.Route<PlayCommonSfx, EventStopRecallSfx>(e => e.Owner,
            (component, _) => component.recallAudioSource.Stop());
    }

    protected override void OnCreate() => recallAudioSource = new(App.Sound);
    protected override void OnDestroy() => recallAudioSource.Stop();

    void Play(CommonSfxType type)
    {
        var unit = View.Frame == null ? null : View.Frame.Find<CharacterData>(View.Entity);
        // Without a frame the unit is null, which silences these two types but not the others.
        if (type is CommonSfxType.Recall or CommonSfxType.Recovery && (unit == null || unit->IsDead)) return;
        bool isPrivate = type is CommonSfxType.SkillLevelUp or CommonSfxType.PurchaseEquipment;
        if (isPrivate && !GameManager.IsLocalPlayer(View.Entity, true)) return;
        // Without a fog component the result is null, not false, so the sound still plays.
        if (View.GetComponent<FogOfWarClient>()?.IsVisibleForLocals() == false) return;
        // The enum member's name selects the clip: Recall gives "match/Recall", so renaming a
        // member changes the clip.
        string clip = "match/" + type;
        var place = View.World.ToSoundPosition(View.Ground);
        if (type != CommonSfxType.Recall)
        {
            App.Sound.Play(clip, position: place, kind: View.SoundKind);
            return;
        }
        recallAudioSource.SoundName = clip;
        recallAudioSource.WorldPosition = place;
        recallAudioSource.Kind = View.SoundKind;
        recallAudioSource.Play();
    }
}

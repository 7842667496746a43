using Velmora.Screen.Motion;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Shakes the screen and plays a sound for players whose heroes hit or are hit with this object.</summary>
public sealed unsafe class ItemPlayMMFeedback : LookComponent
{
    /// <summary>Seconds for which the screen shakes, and how often it swings up and down.</summary>
    const float Time = .2f, Swings = 3;

    /// <summary>How far the screen shakes, in canvas units.</summary>
    public float shake;

    /// <summary>Names of the sounds, of which one is played.</summary>
    public string[] clips = [];

    FeedbackPlayer feedbacks = null!;
    World world = null!;
    float lastOffset;

    internal static void Subscribe(UnitEvents events) =>
        events.Route<ItemPlayMMFeedback, EventPlayMMFeedback>(e => e.Item, (component, _) => component.OnPlay());

    protected override void OnCreate()
    {
        base.OnCreate();
        world = View.World;
        feedbacks = new(App, new MotionFeedback(Time, Shake, Ease.Linear), new SoundFeedback { Clips = clips });
    }

    void OnPlay()
    {
        if (Item == null) return;
        foreach (var target in View.Frame!.Open(Item->MMFeedback.MMFeedbackTargets))
            if (GameManager.IsLocalPlayer(target, true)) feedbacks.Play(world.ToSoundPosition(View.Ground));
    }

    void Shake(float progress)
    {
        float offset = shake / world.Unit * MathF.Sin(progress * Swings * MathF.Tau) * (1 - progress);
        world.Center.Y += offset - lastOffset;
        lastOffset = offset;
    }
}

/// <summary>Lets the owner speak when the object appears.</summary>
[PartnerApi]
public sealed unsafe class ItemPlayVoiceover : LookComponent
{
    public string[] clips = [];

    FeedbackPlayer feedbacks = null!;

    protected override void OnCreate()
    {
        base.OnCreate();
        feedbacks = FeedbackPlayer.OfSound(App, clips);
    }

    protected override void Begin()
    {
        if (Item == null) return;
        if (Item->Owner.IsNone)
        {
            feedbacks.Play(View.World.ToSoundPosition(View.Ground));
            return;
        }
        var voiceover = new PlayVoiceoverEventData(feedbacks, Item->Owner);
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(EventTypeName.PLAY_VOICEOVER, voiceover), this);
    }
}

/*
 * At start it logs the duration of the scale feedback labelled "Scale" and sets the looper
 * labelled "Looper" to three loops; after that, an update plays the player's feedbacks whenever
 * the space bar counts as pressed.
 */
namespace Velmora.Client.Core;

/// <summary>A development tool to try out feedbacks: the space bar plays them.</summary>
[PartnerApi]
public sealed class Test : Component
{
    public required FeedbackPlayer Player { get; init; }

    protected override void OnStart()
    {
        foreach (var feedback in Player.Feedbacks)
        {
            if (feedback is ScaleFeedback { Label: "Scale" } scale)
                Console.WriteLine($"AnimateScaleDuration:{scale.AnimateScaleDuration}");
            if (feedback is LooperFeedback { Label: "Looper" } looper) looper.NumberOfLoops = 3;
        }
    }

    protected override void OnUpdate(float time)
    {
        if (App.Keys.IsPressed(Key.Space)) Player.Play();
    }
}

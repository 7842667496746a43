namespace Velmora.Screen.Sound;

/// <summary>
/// What comes in hundreds is a little higher or deeper each time, and never about the same twice in a row: twenty blows are no machine.
/// </summary>
/// <param name="spread">how far it may be from the sound's own, in octaves</param>
public sealed class Pitches(float spread = .06f)
{
    /// <summary>The golden ratio: steps of that length never come back to where they have been.</summary>
    const float Step = .618034f;

    float at = Random.Shared.NextSingle();

    public float Next()
    {
        at = (at + Step) % 1;
        return spread * (at * 2 - 1);
    }
}

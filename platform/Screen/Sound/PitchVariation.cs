namespace Velmora.Screen.Sound;

/// <summary>
/// Varies the pitch of a sound that is repeated often, such as blows, so that it doesn't sound mechanical. Two
/// consecutive pitches are never similar.
/// </summary>
/// <param name="spread">maximum difference from the original pitch, in octaves</param>
public sealed class PitchVariation(float spread = .06f)
{
    /// <summary>The golden ratio: steps of this length never come back to the same position.</summary>
    const float Step = .618034f;

    float position = Random.Shared.NextSingle();

    public float Next()
    {
        position = (position + Step) % 1;
        return spread * (position * 2 - 1);
    }
}

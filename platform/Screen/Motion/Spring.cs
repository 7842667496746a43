namespace Velmora.Screen.Motion;

/// <summary>A value that follows its target like a weight on a damped spring, the same at any picture rate.</summary>
public struct Spring(float value, float frequency = 4, float damping = 1)
{
    public float Value = value, Speed, Target = value;

    /// <summary>Swings in a second, and how soon they die down: below 1 it overshoots.</summary>
    public float Frequency = frequency, Damping = damping;

    public float Update(float time)
    {
        for (; time > 0; time -= 1 / 120f)
        {
            float step = Math.Min(time, 1 / 120f), w = Frequency * MathF.Tau;
            Speed += ((Target - Value) * w * w - Speed * 2 * Damping * w) * step;
            Value += Speed * step;
        }
        return Value;
    }
}

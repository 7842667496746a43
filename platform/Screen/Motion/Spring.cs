namespace Velmora.Screen.Motion;

/// <summary>
/// A value that follows its target like a weight on a damped spring. The motion is the same at any frame rate.
/// </summary>
public struct Spring(float value, float frequency = 4, float damping = 1)
{
    public float Value = value, Speed, Target = value;

    /// <summary>Oscillations per second, and the damping ratio: below 1, the value overshoots its target.</summary>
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

/// <summary>A position or size that follows its target on two springs.</summary>
public struct Spring2(float frequency = 4, float damping = 1)
{
    Spring x = new(0, frequency, damping), y = new(0, frequency, damping);

    /// <summary>Setting the value stops the motion.</summary>
    public Vector2 Value
    {
        readonly get => new(x.Value, y.Value);
        set
        {
            (x.Value, y.Value) = (value.X, value.Y);
            x.Speed = y.Speed = 0;
        }
    }

    public Vector2 Update(float time, Vector2 target)
    {
        (x.Target, y.Target) = (target.X, target.Y);
        return new(x.Update(time), y.Update(time));
    }
}

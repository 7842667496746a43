using Velmora.Engine;

namespace Velmora.Sim;

public static class FrameTime
{
    extension(Frame frame)
    {
        /// <summary>
        /// Converts seconds to ticks, including the fraction, which matters when rules compare it with tick numbers.
        /// </summary>
        public Fp TicksOf(Fp seconds) => seconds / frame.DeltaTime;
    }
}

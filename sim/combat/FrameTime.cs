using Velmora.Engine;

namespace Velmora.Sim;

public static class FrameTime
{
    extension(Frame frame)
    {
        /// <summary>
        /// Converts seconds to ticks without rounding. The fraction matters when rules compare the result with tick
        /// numbers.
        /// </summary>
        public Fp TicksOf(Fp seconds) => seconds / frame.DeltaTime;
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

public static class FrameTime
{
    extension(Frame frame)
    {
        /// <summary>How many ticks these seconds take, with the broken rest: windows of the rules are compared with it.</summary>
        public Fp TicksOf(Fp seconds) => seconds / frame.DeltaTime;
    }
}

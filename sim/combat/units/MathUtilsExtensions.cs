using System.Text;
using Velmora.Engine;

namespace Velmora.Sim;

public static class MathUtilsExtensions
{
    /// <summary>Appends a number with two decimals, truncated instead of rounded.</summary>
    public static void FormatFP(this Fp value, StringBuilder text)
    {
        int hundredths = (int)((value.Raw * 100) >> Fp.Bits);
        text.Append(hundredths / 100).Append('.').Append((char)('0' + hundredths / 10 % 10))
            .Append((char)('0' + hundredths % 10));
    }
}

using System.Text;
using Velmora.Engine;

namespace Velmora.Sim;

public static class MathUtilsExtensions
{
    /// <summary>Writes a number with two digits behind the point, cut off rather than rounded.</summary>
    public static void FormatFP(this Fp value, StringBuilder text)
    {
        int hundredths = (int)(value.Raw * 100 >> Fp.Bits);
        text.Append(hundredths / 100).Append('.').Append((char)('0' + hundredths / 10 % 10)).Append((char)('0' + hundredths % 10));
    }
}

namespace Velmora.Tools;

static class BenchCommand
{
    public static int Run(Options options)
    {
        options.End();
        return 0;
    }
}

/*
 * Checks how a command line is read: Read declares a required and an optional number and rejects
 * the rest, and the test compares the exceptions.
 */
using Velmora.Running;

namespace Velmora.Server.Tests;

public sealed class CommandLineTests
{
    static void Read(string line)
    {
        var options = new CommandLineOptions(line.Split(' ', StringSplitOptions.RemoveEmptyEntries));
        options.GetRequiredNumber("N", 1, 60, "number of players");
        options.GetNumber("seed", 1, description: "random seed");
        options.RejectUnknown();
    }

    [Fact]
    public void Help_is_printed_whatever_else_is_on_the_line()
    {
        foreach (string line in (string[])["--help", "6 --help", "--seed x --help", "--help 61", "--help --nonsense"])
            Assert.Contains("--seed N", Assert.Throws<HelpException>(() => Read(line)).Message);
        // Missing, below 1, above 60, no number, an unknown name, a second value: these are
        // errors. 60 itself is accepted.
        foreach (string line in (string[])["", "0", "61", "six", "6 --seed x", "6 --nonsense", "6 7"])
            Assert.Throws<UsageException>(() => Read(line));
        Read("60 --seed 3");
    }
}

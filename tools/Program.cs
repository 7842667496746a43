using Velmora.Engine;

namespace Velmora.Tools;

static class Program
{
    static readonly (string Name, string Does, Func<Options, int> Run)[] commands =
    [
        ("match", "runs a match without a window, as fast as it can; with --server in real time", MatchCommand.Run),
        ("balance", "lets bots play, prints how each hero did, and says whether they are fair", BalanceCommand.Run),
        ("laws", "lets people and bots do the worst at the worst moments, and prints the smallest story of each law that breaks. [WORD] of which laws",
            LawsCommand.Run),
        ("players", "N lets N players go the whole road, each without a window, from signing in through a shared match and home again", PlayersCommand.Run),
        ("pethome", "lets players look after their cats, and prints what they get", PetHomeCommand.Run),
        ("month", "lets players live for a month on a server that dies each day, and closes their books", MonthCommand.Run),
        ("bench", "measures what has to be fast. [match|window|screens|server|rooms]", BenchCommand.Run),
        ("attack", "does to a server what somebody with ordinary accounts can, and says what honest players felt of it. [WORD] of what", AttackCommand.Run),
        ("fields", "[RECORD] says what data can set in a record, as Ability or DriftData, and what each field does", FieldsCommand.Run),
        ("check", "checks all data of the game", CheckCommand.Run),
        ("sound", "make|check [WORD] makes or measures the sounds whose path holds the word; listen hears a fight as its player does", Sound.SoundCommand.Run),
    ];

    static int Main(string[] args)
    {
        try
        {
            if (args is [] or ["help" or "--help"]) return Help();
            var command = Array.Find(commands, command => command.Name == args[0]);
            return command.Run?.Invoke(new(args.Skip(1)))
                ?? throw new UsageException($"velmora can't {args[0]}; it can {string.Join(", ", commands.Select(static command => command.Name))}");
        }
        catch (HelpException help)
        {
            Console.WriteLine(help.Message);
            return 0;
        }
        catch (UsageException mistake)
        {
            Console.Error.WriteLine(mistake.Message);
            return 2;
        }
        catch (Exception fault) when (fault is DataException or IOException or UnauthorizedAccessException)
        {
            Console.Error.WriteLine(fault.Message);
            return 1;
        }
    }

    static int Help()
    {
        foreach (var (name, does, _) in commands) Console.WriteLine($"velmora {name,-8} {does}");
        Console.WriteLine("velmora COMMAND --help tells its options.");
        return 0;
    }
}

using Velmora.Engine;

namespace Velmora.Tools;

static class Program
{
    static readonly (string Name, string Description, Func<CommandLineOptions, int> Run)[] commands =
    [
        ("match", "a match without a window, as fast as possible; with --server in real time", MatchCommand.Run),
        ("balance", "statistics of bot matches: whether heroes are fair, and bots play like people",
            BalanceCommand.Run),
        ("laws", "random matches that try to break the rules, with the shortest way to each bug. [WORD] selects laws",
            LawsCommand.Run),
        ("players", "N players without a window, from sign-in through a shared match and back to the menu, "
            + "such as: players 6", PlayersCommand.Run),
        ("pethome", "statistics of simulated players who look after their cats", PetHomeCommand.Run),
        ("month", "a month of simulated players on a server that crashes each day, with a check of all their balances",
            MonthCommand.Run),
        ("bench", "speed measurements with their limits. [match|window|screens|server|rooms] selects a part",
            BenchCommand.Run),
        ("attack", "attacks on a server with ordinary accounts, and what other players notice of them. "
            + "[WORD] selects attacks", AttackCommand.Run),
        ("fields", "a reference of the data files. [RECORD], such as Ability or DriftData, lists its fields "
            + "and what they do", FieldsCommand.Run),
        ("check", "errors in the data files, with file, line and fix", CheckCommand.Run),
        ("sound", "make|check [WORD] creates or measures the sounds whose path contains the word; "
            + "listen measures the mix of a fight", Sound.SoundCommand.Run),
    ];

    static int Main(string[] args)
    {
        try
        {
            if (args is [] or ["help" or "--help"]) return Help();
            var command = Array.Find(commands, command => command.Name == args[0]);
            if (command.Run == null)
                throw new UsageException($"unknown command {args[0]}; "
                    + $"use one of {string.Join(", ", commands.Select(static command => command.Name))}");
            return command.Run(new(args.Skip(1)));
        }
        catch (HelpException exception)
        {
            Console.WriteLine(exception.Message);
            return 0;
        }
        catch (UsageException exception)
        {
            Console.Error.WriteLine(exception.Message);
            return 2;
        }
        catch (Exception exception) when (exception is DataException or IOException or UnauthorizedAccessException)
        {
            Console.Error.WriteLine(exception.Message);
            return 1;
        }
    }

    static int Help()
    {
        foreach (var (name, description, _) in commands) Console.WriteLine($"velmora {name,-8} {description}");
        Console.WriteLine("Options of a command: velmora COMMAND --help");
        return 0;
    }
}

using Velmora.Simulation;

namespace Velmora.Tools;

static class Program
{
    static int Main(string[] args)
    {
        try
        {
            var rest = new Options(args.Skip(1));
            int code = args.FirstOrDefault() switch
            {
                "match" => MatchCommand.Run(rest),
                "bench" => BenchCommand.Run(rest),
                "attack" => AttackCommand.Run(rest),
                "fields" => FieldsCommand.Run(rest),
                "check" => CheckCommand.Run(rest),
                "sound" => Sound.SoundCommand.Run(rest),
                "balance" => BalanceCommand.Run(rest),
                "laws" => LawsCommand.Run(rest),
                "players" => PlayersCommand.Run(rest),
                "pethome" => PetHomeCommand.Run(rest),
                "month" => MonthCommand.Run(rest),
                null or "help" or "--help" => Help(),
                var other => throw new UsageException($"velmora can't {other}; it can match, balance, laws, players, pethome, month, bench, attack, fields, check, sound"),
            };
            return code;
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
        Console.WriteLine("""
            velmora match [--seed N] [--mode NAME] [--bots N] [--heroes 0,3,5,8,9,12] [--level N] [--minutes M]
                          [--drill TICKS] [--clients N --delay MS --jitter MS --loss PERCENT]
                          [--record FILE] [--replay FILE] [--dump FILE]
                                     runs a match without a window, as fast as it can
            velmora match --clients N --server ADDRESS [--seed N] [--mode NAME] [--minutes M] [--record FILE]
                                     the same on a server, in real time
            velmora match --lobby matching|ladder|clone|tutorial [--delay MS --jitter MS --loss PERCENT]
                                     runs a lobby by a script until play begins; one of the clients is started anew on the way
            velmora match --trials N [--seed N]
                                     N short matches over bad lines, with players who leave and come back: the server's referee
                                     has to see each as they do. One that ends otherwise stops it, and its ticks are kept
            velmora balance [--matches N] [--seed N] [--with HERO]
                                     lets bots play, prints how each hero did, and says whether they are fair;
                                     HERO is the number of one who shall be in every match
            velmora balance --newcomer PLAYED [--matches N] [--seed N]
                                     lets somebody with slow hands play, who has PLAYED so many matches before: how often he wins
            velmora laws [--matches N] [--seed N] [WORD]
                                     lets people and bots do the worst at the worst moments, and holds each tick against what has to
                                     be true for every hero; with a WORD only against the laws that speak of it. Of each that
                                     breaks it prints where, and the smallest story that shows it
            velmora players N [--server ADDRESS] [--mode NAME] [--team SIZE] [--seed N] [--rounds N] [--seconds S]
                          [--late K] [--kill K [--choosing] [--after S]] [--key ROOM] [--clone] [--cut PLACE SECONDS [--restart]]
                                     lets N players go the whole road, each without a window; after S seconds team 1 gives up.
                                     A late player isn't there when his match is found. The program of a killed one dies while
                                     he plays, or chooses, or S seconds later, and is started again. One player's line is cut as he comes to
                                     a place: Room, Search, Found, Choice or Play. The seed says whose, and whether it hangs
                                     up or falls silent; or the server itself goes down and starts anew. Each match is
                                     held against the laws
            velmora pethome [--players N] [--days N] [--seed N]
                                     lets players look after their cats, and prints what they get
            velmora month [--players N] [--days N] [--seed N] [--haste N] [--aloud]
                                     lets players live for a month on a server that dies each day, closes their books,
                                     and prints what they got. They look for matches N times faster than people do:
                                     less than the usual 10 suits a busy machine. Aloud they say where they are
            velmora bench [match|window|screens|server|rooms] [--once]
                                     measures what has to be fast; once is enough to see that all of it can be measured
            velmora attack [WORD] [--seconds N]
                                     does to a server what somebody with ordinary accounts can, N seconds of each, and says
                                     what honest players felt of it; with a WORD only what is called so, as "wrongly":
                                     messages of every kind that the server knows, with nonsense in them
            velmora fields [RECORD]  says what data can set in a record, as Ability or DriftData, and what each field does
            velmora check [--tidy] [--coverage]
                                     checks all data of the game. Tidy writes the tables of screens anew before, each widget in a
                                     line of its own; coverage plays a case for each thing that skills and gear can do instead,
                                     and names what changes nothing
            velmora sound make|check [WORD]
                                     makes or measures the sounds whose path holds the word
            """);
        return 0;
    }
}

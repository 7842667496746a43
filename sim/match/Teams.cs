using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>What a match keeps of each team, by its number: 0 has the left half of the garden, 1 the right one.</summary>
public partial struct Globals
{
    public const int Teams = 2;

    /// <summary>Who belongs to neither team is against the first.</summary>
    public static int FoesOf(int team) => team == 0 ? 1 : 0;

    /// <summary>How many towers it still has.</summary>
    [UnscopedRef] public ref int Towers(int team) => ref team == 0 ? ref TowersTeam0 : ref TowersTeam1;

    /// <summary>For how many seconds its towers are harder to hurt.</summary>
    [UnscopedRef] public ref Fp TowerProtection(int team) => ref team == 0 ? ref TowerTeam0ProtectDuration : ref TowerTeam1ProtectDuration;

    /// <summary>The same for its palace.</summary>
    [UnscopedRef] public ref Fp BaseProtection(int team) => ref team == 0 ? ref BaseTeam0ProtectDuration : ref BaseTeam1ProtectDuration;

    /// <summary>Whether it gives up.</summary>
    [UnscopedRef] public ref SurrenderData Vote(int team) => ref team == 0 ? ref SurrenderDataTeam0 : ref SurrenderDataTeam1;

    /// <summary>How many of it have a vote.</summary>
    [UnscopedRef] public ref int Voters(int team) => ref team == 0 ? ref PlayersTeamACount : ref PlayersTeamBCount;

    /// <summary>Who fills its empty seats.</summary>
    [UnscopedRef] public ref ListOf<RuntimePlayerData> Bots(int team) => ref team == 0 ? ref AIPlayersTeamA : ref AIPlayersTeamB;

    /// <summary>The heroes that its bots think of, by their seats; -1: none yet.</summary>
    [UnscopedRef] public ref Array3<int> BotHeroes(int team) => ref team == 0 ? ref AiPlayersTeamAHeroIndex : ref AiPlayersTeamBHeroIndex;

    /// <summary>Which of them are sure.</summary>
    [UnscopedRef] public ref Array3<bool> BotLocks(int team) => ref team == 0 ? ref AiPlayersTeamALock : ref AiPlayersTeamBLock;
}

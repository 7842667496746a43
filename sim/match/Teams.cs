using System.Diagnostics.CodeAnalysis;
using Velmora.Engine;

namespace Velmora.Sim;

// Accessors for the values of a team. Team 0 has the left half of the map, team 1 the right half.
public partial struct Globals
{
    public const int Teams = 2;

    /// <summary>Returns the opposing team. The opponent of neutral units is team 0.</summary>
    public static int GetOpposingTeam(int team) => team == 0 ? 1 : 0;

    /// <summary>Number of towers that the team still has.</summary>
    [UnscopedRef] public ref int Towers(int team) => ref team == 0 ? ref TowersTeam0 : ref TowersTeam1;

    /// <summary>Seconds for which the team's towers take half damage.</summary>
    [UnscopedRef] public ref Fp TowerProtection(int team) =>
        ref team == 0 ? ref TowerTeam0ProtectDuration : ref TowerTeam1ProtectDuration;

    /// <summary>Seconds for which the team's palace takes half damage.</summary>
    [UnscopedRef] public ref Fp BaseProtection(int team) =>
        ref team == 0 ? ref BaseTeam0ProtectDuration : ref BaseTeam1ProtectDuration;

    /// <summary>The team's vote on surrendering.</summary>
    [UnscopedRef] public ref SurrenderData Vote(int team) =>
        ref team == 0 ? ref SurrenderDataTeam0 : ref SurrenderDataTeam1;

    /// <summary>Number of heroes that may vote.</summary>
    [UnscopedRef] public ref int Voters(int team) => ref team == 0 ? ref PlayersTeamACount : ref PlayersTeamBCount;

    /// <summary>Bots that fill the team's empty seats.</summary>
    [UnscopedRef] public ref ListOf<RuntimePlayerData> Bots(int team) =>
        ref team == 0 ? ref AIPlayersTeamA : ref AIPlayersTeamB;

    /// <summary>Heroes that the team's bots have chosen, by seat; -1: none yet.</summary>
    [UnscopedRef] public ref Array3<int> BotHeroes(int team) =>
        ref team == 0 ? ref AiPlayersTeamAHeroIndex : ref AiPlayersTeamBHeroIndex;

    /// <summary>Whether the team's bots have locked their heroes, by seat.</summary>
    [UnscopedRef] public ref Array3<bool> BotLocks(int team) =>
        ref team == 0 ? ref AiPlayersTeamALock : ref AiPlayersTeamBLock;
}

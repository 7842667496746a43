using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The seats of both teams, and which heroes are taken.</summary>
public sealed partial class CharacterSelectionManager
{
    /// <summary>Canvas units by which the list of heroes makes room for the opponents' seats.</summary>
    const float HeroListOffset = 50;

    [Id] readonly Node EnemyHeroSelection = null!;          // the opponents' seats; visible if teams choose in turns

    readonly CharacterSelectionPlayer[] playersTeamA = new CharacterSelectionPlayer[3],
        playersTeamB = new CharacterSelectionPlayer[3];

    /// <summary>
    /// Whether another player has a hero, by the hero's index: now, and in the previous rendered frame.
    /// </summary>
    bool[] isTaken = [], wasTaken = [];

    /// <summary>Whether the teams choose in turns, and whether it is the player's turn.</summary>
    bool isBanPickMatch, isBanPick;

    int LocalTeam => records.Find(Slot)?.TeamID ?? Menu?.TeamID ?? 0;

    void CreateSeats()
    {
        isTaken = new bool[heroes.Length];
        wasTaken = new bool[heroes.Length];
        for (int i = 0; i < playersTeamA.Length; i++)
        {
            playersTeamA[i] = new(Widgets.Find("playersTeamA" + i));
            playersTeamB[i] = new(Widgets.Find("playersTeamB" + i));
        }
    }

    void ArrangeSeats(bool hasTurns)
    {
        isBanPickMatch = EnemyHeroSelection.Visible = hasTurns;
        CharacterInfoUI.Visible = !hasTurns;
        if (hasTurns) Content.Position.X += HeroListOffset;
        HeroesContainer.Refresh();
    }

    /// <summary>
    /// Updates the seats and the taken heroes for every rendered frame. Widgets only change if their data has changed.
    /// </summary>
    void GetHeroSelectionIndexs(Frame frame)
    {
        (isTaken, wasTaken) = (wasTaken, isTaken);
        Array.Clear(isTaken);
        bool wasTurn = isBanPick;
        bool isLadder = frame.Config.MatchModeType == MatchModeType.LadderMatching;
        int team = LocalTeam;
        int teamSize = isBanPickMatch ? playersTeamA.Length : Math.Min(frame.Config.TeamSize, playersTeamA.Length);
        int ownSeatCount = 0, opponentSeatCount = 0;
        // In ladder matches, players have numbers instead of names: 1 to 3 in the first team, 4 to 6 in the second.
        int lastNumberOfFirstTeam = 0, lastNumberOfSecondTeam = 3;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            if (player.TeamID == 0) lastNumberOfFirstTeam++;
            else lastNumberOfSecondTeam++;
            int number = player.TeamID == 0 ? lastNumberOfFirstTeam : lastNumberOfSecondTeam;
            bool isTeamMate = player.TeamID == team;
            bool isLocalPlayer = slot == Slot;
            if (isLocalPlayer)
            {
                player = records.Find(slot)!;
                ApplyOwnRecord(frame, player);
            }
            if (!isTeamMate && !isBanPickMatch) continue;
            if (!isLocalPlayer) MarkTaken(player.HeroIndex);
            if (isTeamMate && ownSeatCount < teamSize)
            {
                var seat = playersTeamA[ownSeatCount];
                ownSeatCount++;
                seat.IsAway = !isLocalPlayer && (frame.GetPlayerInputFlags(slot) & SlotTick.NotPresent) != 0;
                seat.SetPlayerInfo(player, isLocalPlayer, isLadder ? number : 0, isBanPickMatch);
            }
            else if (!isTeamMate && opponentSeatCount < teamSize)
            {
                var seat = playersTeamB[opponentSeatCount];
                opponentSeatCount++;
                bool wasLocked = seat.IsLocked;
                seat.SetPlayerInfo(player, isLocalPlayer, isLadder ? number : 0, isBanPickMatch);
                if (seat.IsLocked && !wasLocked) GUISoundManager.Instance?.PlayEnermyHeroLockedSound();
            }
        }
        foreach (ref var bot in frame.Open(frame.Global.Bots(team)))
        {
            if (ownSeatCount >= teamSize) break;
            playersTeamA[ownSeatCount].SetBotInfo(bot);
            ownSeatCount++;
        }
        if (wasTurn != isBanPick || !isTaken.AsSpan().SequenceEqual(wasTaken)) HeroesContainer.Refresh();
        if (session.IsSendingRecord || frame.GetPlayerData(Slot) is not { } ownRecord) return;
        if (IsDecided(frame, ownRecord)) return;
        // The match has received the player's choice, but hasn't accepted it: a team mate has got the hero.
        bool isRejected = isLock || CurrentHeroIndex != ownRecord.HeroIndex;
        if (isRejected) RevertHero(ownRecord.HeroIndex);
    }

    /// <summary>Returns whether the player can no longer choose another hero.</summary>
    static bool IsDecided(Frame frame, RuntimePlayer player) =>
        player.HeroIndex >= 0 && (player.Lock || frame.Global.Status == GamePlayStatus.Prepare);

    void MarkTaken(int hero)
    {
        if (hero >= 0 && hero < isTaken.Length) isTaken[hero] = true;
    }

    /// <summary>
    /// Shows whether it is the local player's turn, and the hero that the match has decided for them.
    /// </summary>
    void ApplyOwnRecord(Frame frame, RuntimePlayer ownRecord)
    {
        isBanPick = ownRecord.IsBanPick;
        if (!IsDecided(frame, ownRecord) || heroOnStage == ownRecord.HeroIndex) return;
        ShowLock();
        // If the match has chosen a random hero, adds the skin and heirlooms that the player usually uses for this
        // hero.
        if (ownRecord.HeroIndex != CurrentHeroIndex)
        {
            Select(ownRecord.HeroIndex);
            records.Choose(ownRecord.HeroIndex, isLock: true);
        }
        ShowHeroAndSkinsIcon(ownRecord.HeroIndex);
    }
}

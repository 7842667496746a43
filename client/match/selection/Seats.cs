using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The seats of both teams, and which heroes are taken.</summary>
public sealed partial class CharacterSelectionManager
{
    const float BanShift = 50;

    [Id] readonly Node EnemyHeroSelection = null!;

    readonly CharacterSelectionPlayer[] playersTeamA = new CharacterSelectionPlayer[3],
        playersTeamB = new CharacterSelectionPlayer[3];

    /// <summary>Heroes that other players have, by index.</summary>
    bool[] isTaken = [], wasTaken = [];

    /// <summary>Whether the teams choose in turns, and whether it is the player's turn.</summary>
    bool isBanPickMatch, isBanPick;

    int LocalTeam => records.Find(Slot)?.TeamID ?? Lobby?.TeamID ?? 0;

    void FindSeats()
    {
        (isTaken, wasTaken) = (new bool[heroes.Length], new bool[heroes.Length]);
        for (int i = 0; i < playersTeamA.Length; i++)
            (playersTeamA[i], playersTeamB[i]) = (new(Widgets.Find("playersTeamA" + i)),
                new(Widgets.Find("playersTeamB" + i)));
    }

    void Arrange(bool inTurns)
    {
        isBanPickMatch = EnemyHeroSelection.Visible = inTurns;
        CharacterInfoUI.Visible = !inTurns;
        if (inTurns) Content.Position.X += BanShift;
        HeroesContainer.Refresh();
    }

    /// <summary>Called for every rendered frame. Seats and buttons are only changed if something is new.</summary>
    void GetHeroSelectionIndexs(Frame frame)
    {
        (isTaken, wasTaken) = (wasTaken, isTaken);
        Array.Clear(isTaken);
        int team = LocalTeam, ours = 0, theirs = 0, first = 0, second = 3,
            size = isBanPickMatch ? playersTeamA.Length : Math.Min(frame.Config.TeamSize, playersTeamA.Length);
        bool isLadder = frame.Config.MatchModeType == MatchModeType.LadderMatching, wasTurn = isBanPick;
        for (int slot = 0; slot < frame.PlayerCount; slot++)
        {
            if (frame.GetPlayerData(slot) is not { } player) continue;
            int number = player.TeamID == 0 ? ++first : ++second;
            bool isOwner = slot == Slot, isOurs = player.TeamID == team;
            if (isOwner) Follow(frame, player = records.Find(slot)!);
            if (!isOurs && !isBanPickMatch) continue;
            if (!isOwner) MarkTaken(player.HeroIndex);
            if (isOurs && ours < size)
            {
                playersTeamA[ours].IsAway = !isOwner && (frame.GetPlayerInputFlags(slot) & SlotTick.NotPresent) != 0;
                playersTeamA[ours++].SetPlayerInfo(player, isOwner, isLadder ? number : 0, isBanPickMatch);
            }
            else if (!isOurs && theirs < size)
            {
                var opponent = playersTeamB[theirs++];
                bool wasLocked = opponent.IsLocked;
                opponent.SetPlayerInfo(player, isOwner, isLadder ? number : 0, isBanPickMatch);
                if (opponent.IsLocked && !wasLocked) GUISoundManager.Instance?.PlayEnermyHeroLockedSound();
            }
        }
        foreach (ref var bot in frame.Open(frame.Global.Bots(team)))
        {
            if (ours >= size) break;
            playersTeamA[ours++].SetBotInfo(bot);
        }
        if (wasTurn != isBanPick || !isTaken.AsSpan().SequenceEqual(wasTaken)) HeroesContainer.Refresh();
        if (!session.IsSendingRecord && frame.GetPlayerData(Slot) is { } known && !IsDecided(frame, known)
            && (isLock || CurrentHeroIndex != known.HeroIndex))
            TakeBack(known.HeroIndex);
    }

    static bool IsDecided(Frame frame, RuntimePlayer player) =>
        player.HeroIndex >= 0 && (player.Lock || frame.Global.Status == GamePlayStatus.Prepare);

    void MarkTaken(int hero)
    {
        if (hero >= 0 && hero < isTaken.Length) isTaken[hero] = true;
    }

    /// <summary>
    /// Takes over what the match says of the player: their turn, and their hero, as soon as it has heard the choice.
    /// </summary>
    void Follow(Frame frame, RuntimePlayer ownRecord)
    {
        isBanPick = ownRecord.IsBanPick;
        if (!IsDecided(frame, ownRecord) || heroOnStage == ownRecord.HeroIndex) return;
        ShowLock();
        // A hero that was drawn by the match has neither skin nor heirlooms. It gets the player's.
        if (ownRecord.HeroIndex != CurrentHeroIndex)
        {
            Select(ownRecord.HeroIndex);
            records.Choose(ownRecord.HeroIndex, isLock: true);
        }
        ShowHeroAndSkinsIcon(ownRecord.HeroIndex);
    }
}

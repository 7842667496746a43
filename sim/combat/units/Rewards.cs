using Velmora.Engine;

namespace Velmora.Sim;

// Experience and gold for a kill, and how they are shared.
public unsafe partial struct CharacterData
{
    /// <summary>Ticks for which a hit counts for kills and assists.</summary>
    const int CreditTime = 599;

    // Gold for killing a hero: a basic amount, a bonus for each kill of the victim's streak, and one for the first kill
    // of the match. If the victim has died repeatedly, the bonus is negative.
    const int FirstKill = 100, Bounty = 200, StreakBounty = 25, MinStreakBounty = -185, MaxStreakBounty = 350;

    /// <summary>
    /// Gold for each hero of a team that has destroyed a tower. LastTowerCoins: the gold for the enemy's last tower.
    /// </summary>
    const int TowerCoins = 100, LastTowerCoins = 200;

    /// <summary>Distance from a dying minion within which the killer's team mates get a part of the reward.</summary>
    const int MinionShareRange = 12;

    static ReadOnlySpan<short> HeroXP => [65, 85, 120, 130, 145, 155, 170, 200, 230, 280, 305, 330, 385, 435, 500];

    /// <summary>Returns the experience for killing a hero.</summary>
    /// <param name="level">level of the victim, from 0</param>
    public static Fp GetHeroKilledXP(int level) => (uint)level < HeroXP.Length ? HeroXP[level] : 0;

    static void Pay(Frame frame, EntityRef victim, EntityRef hero, CharacterData* unit, Fp xp, Fp coins)
    {
        unit->AddXPAndCoin(frame, hero, xp, coins);
        frame.Events.AddCoin(victim, hero, coins);
    }

    /// <summary>Counts the kill for the killer and its team, and returns the reward.</summary>
    public readonly void ApplyScoreAndXP(Frame frame, EntityRef killer, Score* score, ref Score team, out Fp xp,
        out Fp coins)
    {
        xp = 0;
        coins = 0;
        Score noScore = default;
        ref var killerScore = ref score == null ? ref noScore : ref *score;
        switch (Type)
        {
            case UnitType.Minion:
                killerScore.MinionKills++;
                team.MinionKills++;
                xp = 60;
                coins = MinionCoins(frame.Global.GameTime);
                break;
            case UnitType.Tower:
                killerScore.TowerKills++;
                team.TowerKills++;
                break;
            case UnitType.NPC:
                killerScore.NPCKills++;
                team.NPCKills++;
                xp = 100;
                coins = 100;
                break;
            case UnitType.Hero:
                killerScore.HeroKills++;
                killerScore.HeroContinuousKills++;
                team.HeroKills++;
                xp = GetHeroKilledXP(Level);
                int streak = StreakBounty * ContinuousKillingOrContinuousDeath;
                coins = Bounty + Math.Clamp(streak, MinStreakBounty, MaxStreakBounty);
                break;
            case UnitType.Base:
                killerScore.BaseKill = true;
                break;
        }
    }

    readonly Fp MinionCoins(Fp time) => MinionType switch
    {
        MinionType.Soldier => 100,
        MinionType.Tank => time < 240 ? 30 : 150,
        MinionType.SuperSoldier when time < 480 => 100,
        MinionType.SuperSoldier when time >= 720 => 150,
        MinionType.SuperSoldier => 110 + 10 * ((time - 480) / 60).FloorToInt,
        _ => 80,
    };

    /// <summary>Records that an attacker has hit this hero.</summary>
    public readonly void CollectAttackedHeroInfo(Frame frame, EntityRef attacker)
    {
        if (AttackedHeroInfos.IsNone) return;
        var infos = frame.Open(AttackedHeroInfos);
        foreach (ref var info in infos)
            if (info.AttackedHero == attacker)
            {
                info.AttackedFrame = frame.Tick;
                return;
            }
        infos.Add(new() { AttackedFrame = frame.Tick, AttackedHero = attacker });
    }

    /// <summary>
    /// Returns the last hero who has hit this one, other than the killer. Returns none if that hit was too long ago.
    /// </summary>
    public readonly EntityRef GetLastAttackHero(Frame frame, EntityRef killer)
    {
        var lastHero = EntityRef.None;
        int latestTick = frame.Tick - CreditTime - 1;
        var infos = frame.Open(AttackedHeroInfos);
        for (int i = infos.Count - 1; i >= 0; i--)
        {
            if (infos[i].AttackedHero == killer || infos[i].AttackedFrame <= latestTick) continue;
            latestTick = infos[i].AttackedFrame;
            lastHero = infos[i].AttackedHero;
        }
        return lastHero;
    }

    /// <summary>Counts the assists for this hero's death, and pays the heroes who have helped.</summary>
    public readonly void AssistXP(Frame frame, EntityRef creditedHero, EntityRef entity, Fp xp, Fp coins)
    {
        var infos = frame.Open(AttackedHeroInfos);
        for (int i = infos.Count - 1; i >= 0; i--)
        {
            var hero = infos[i].AttackedHero;
            if (hero == creditedHero || frame.Tick - infos[i].AttackedFrame > CreditTime) continue;
            var score = frame.Find<Score>(hero);
            if (score != null) score->HeroAssists++;
            var unit = frame.Find<CharacterData>(hero);
            if (unit != null) Pay(frame, entity, hero, unit, xp, coins);
            SpawnKillObject(frame, AbilityType.Assist, hero, entity);
        }
    }

    /// <summary>
    /// Pays all heroes of the team that destroyed the tower, and more to the hero who dealt the final blow.
    /// </summary>
    readonly void PayForTower(Frame frame, EntityRef entity, EntityRef killer, int team)
    {
        ref var match = ref frame.Global;
        int towersLeft = match.Towers(TeamID);
        foreach (var hero in frame.With<PlayerData, CharacterData>())
        {
            ref var unit = ref frame.Get<CharacterData>(hero);
            int coins = 0;
            if (unit.TeamID == team) coins = towersLeft > 0 ? TowerCoins : LastTowerCoins;
            if (hero == killer) coins += TowerCoins;
            unit.AddXPAndCoin(frame, hero, 0, coins);
            frame.Events.AddCoin(entity, hero, coins);
            if (frame.IsTutorial && unit.TeamID == 0)
                frame.CompleteStep(ref match.NoviceGuidance.DestroyTower, hero, TutorialLesson.DestroyPalace);
        }
    }

    /// <summary>Pays the killer's team mates near this dying minion.</summary>
    public readonly void MinionXP(Frame frame, EntityRef killer, EntityRef entity, Fp xp, int team, Fp coins)
    {
        if (!frame.Has<Transform2D>(entity)) return;
        foreach (ref readonly var hit in Ability.FindAround(frame, entity, MinionShareRange))
        {
            var unit = frame.Find<CharacterData>(hit.Entity);
            if (unit == null || hit.Entity == killer || unit->TeamID != team || unit->Type != UnitType.Hero
                || unit->IsDead) continue;
            Pay(frame, entity, hit.Entity, unit, xp, coins);
            frame.CountMinion(hit.Entity, ref *unit);
        }
    }
}

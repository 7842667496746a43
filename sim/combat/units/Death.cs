using Velmora.Engine;

namespace Velmora.Sim;

// Death of a unit: the match can end, the killer gets a reward, and a hero is out of play until it respawns.
public unsafe partial struct CharacterData
{
    /// <summary>
    /// When a team loses a tower, its other towers take half damage for TowerProtection seconds. If it has no other
    /// tower, its palace takes half damage for BaseProtection seconds.
    /// </summary>
    const int TowerProtection = 12, BaseProtection = 16;

    /// <summary>The team that this unit fights against.</summary>
    readonly int OpposingTeam => Globals.GetOpposingTeam(TeamID);

    /// <param name="killer">owner of the lethal effect, which may not exist any more</param>
    void Die(Frame frame, EntityRef entity, EntityRef killer)
    {
        SpawnDroppable(frame, entity);
        if (TeamBase) frame.Signals.GameEnded(OpposingTeam);

        var killerUnit = frame.Find<CharacterData>(killer);
        if (killerUnit == null && Type == UnitType.Hero)
        {
            // The killer no longer exists or isn't a unit, so the last hero to hit the victim gets the kill.
            killer = GetLastAttackHero(frame, killer);
            killerUnit = frame.Find<CharacterData>(killer);
        }
        if (Type == UnitType.Tower)
        {
            if (killerUnit != null) frame.Events.KillMessage(killer, entity, killerUnit->TeamID);
            LoseTower(frame);
        }
        if (killerUnit != null) Reward(frame, entity, killer, killerUnit);
        if (frame.Has<PlayerData>(entity)) Kill(frame, entity);
    }

    /// <summary>Spawns one of the objects that the unit leaves behind.</summary>
    public readonly void SpawnDroppable(Frame frame, EntityRef entity)
    {
        if (DroppablePrototypes.IsNone) return;
        var objects = frame.Open(DroppablePrototypes);
        int index = frame.Random.Next(0, objects.Count);
        if (index < objects.Count) new SkillObject { Owner = entity }.Spawn(frame, objects[index]);
    }

    readonly void LoseTower(Frame frame)
    {
        ref var match = ref frame.Global;
        ref int towersLeft = ref match.Towers(TeamID);
        if (towersLeft < 1) return;
        towersLeft--;
        if (towersLeft > 0)
        {
            match.TowerProtection(TeamID) = TowerProtection;
            return;
        }
        if (frame.Config.MatchModeType == MatchModeType.Solo) frame.Signals.GameEnded(OpposingTeam);
        match.BaseProtection(TeamID) = BaseProtection;
        frame.Signals.UnleashSuperMinions(OpposingTeam);
    }

    void Reward(Frame frame, EntityRef entity, EntityRef killer, CharacterData* killerUnit)
    {
        // Kills by neutral units count for the victim's opponents.
        int team = killerUnit->TeamID is 0 or 1 ? killerUnit->TeamID : OpposingTeam;
        ApplyScoreAndXP(frame, killer, frame.Find<Score>(killer), ref frame.Global.TeamScores[team], out Fp xp,
            out Fp coins);
        if (Type == UnitType.Hero)
        {
            killerUnit->ContinuousKillingOrContinuousDeath =
                Math.Max(0, killerUnit->ContinuousKillingOrContinuousDeath) + 1;
            ContinuousKillingOrContinuousDeath = Math.Min(0, ContinuousKillingOrContinuousDeath) - 1;
        }

        // This can add the bonus for the first kill to the coins. Heroes who have helped get a part of it, too.
        var creditedHero = Credit(frame, entity, killer, killerUnit, xp, ref coins);
        if (Type == UnitType.Hero && !creditedHero.IsNone)
            AssistXP(frame, creditedHero, entity, Quarters(xp, 1), Quarters(coins, 1));
        if (Type == UnitType.Tower) PayForTower(frame, entity, killer, killerUnit->TeamID);
        Announce(frame, entity, killer, creditedHero);
        if (Type == UnitType.Minion)
            MinionXP(frame, killer, entity, Quarters(xp, 3), killerUnit->TeamID, Quarters(coins, 3));
    }

    static Fp Quarters(Fp reward, int count) => Fp.FromRaw((count * reward.Raw) >> 2);

    /// <summary>
    /// Pays and returns the hero who gets the credit for the kill. If the killer isn't a hero, that is the last hero
    /// who has hit the victim.
    /// </summary>
    readonly EntityRef Credit(Frame frame, EntityRef entity, EntityRef killer, CharacterData* killerUnit, Fp xp,
        ref Fp coins)
    {
        if (killerUnit->Type == UnitType.Hero)
        {
            ref var scores = ref frame.Global.TeamScores;
            if (Type == UnitType.Hero && scores[0].HeroKills + scores[1].HeroKills == 1) coins += FirstKill;
            Pay(frame, entity, killer, killerUnit, xp, coins);
            if (Type == UnitType.Minion && TeamID == 1) frame.CountMinion(killer, ref *killerUnit);
            return killer;
        }
        if (Type != UnitType.Hero) return EntityRef.None;
        var hero = GetLastAttackHero(frame, killer);
        var heroUnit = frame.Find<CharacterData>(hero);
        if (heroUnit == null) return EntityRef.None;
        var score = frame.Find<Score>(hero);
        if (score != null)
        {
            score->HeroKills++;
            score->HeroContinuousKills++;
        }
        Pay(frame, entity, hero, heroUnit, xp, coins);
        return hero;
    }

    readonly void Announce(Frame frame, EntityRef entity, EntityRef killer, EntityRef creditedHero)
    {
        if (!creditedHero.IsNone) frame.Events.KillEnemy(creditedHero, entity);
        if (Type != UnitType.Hero) return;
        if (!creditedHero.IsNone) SpawnKillObject(frame, AbilityType.Killing, creditedHero, entity);
        var announcedKiller = creditedHero.IsNone ? killer : creditedHero;
        var unit = frame.Find<CharacterData>(announcedKiller);
        if (unit != null) frame.Events.KillMessage(announcedKiller, entity, unit->TeamID);
    }

    /// <summary>Spawns the object of the hero's kill or assist ability, if it has one.</summary>
    static void SpawnKillObject(Frame frame, AbilityType type, EntityRef hero, EntityRef victim)
    {
        var abilities = frame.Find<Abilities>(hero);
        var ability = abilities == null ? null : abilities->GetAbility(frame, type);
        if (ability == null) return;
        var skillObject = new SkillObject { Owner = hero };
        if (ability->KillingTargetAsOwner) skillObject = new() { Target = hero, Owner = victim };
        skillObject.Spawn(frame, ability->ProjectilePrototype);
    }

    /// <summary>Takes a dead hero out of play until it respawns.</summary>
    public void Kill(Frame frame, EntityRef entity)
    {
        Cooldown = FpMath.Min(frame.Global.GameTime / 20 + 7, 50);
        var collider = frame.Find<PhysicsCollider2D>(entity);
        if (collider != null) collider->IsTrigger = true;
        var abilities = frame.Find<Abilities>(entity);
        if (abilities != null)
        {
            foreach (ref var ability in frame.Open(abilities->Abilitys)) ability.ResetData();
            abilities->Recovery.ResetData();
            abilities->IsAutoAttack = false;
            abilities->EndOfPathFinding(frame, entity);
            frame.Open(abilities->ReleaseAbilityList).Clear();
        }
        var controller = frame.Find<KCC>(entity);
        if (controller != null) controller->Velocity = FpVec2.Zero;
        var score = frame.Find<Score>(entity);
        if (score != null)
        {
            score->Deaths++;
            score->HeroContinuousKills = 0;
            if (frame.Config.MatchModeType == MatchModeType.Solo && score->Deaths >= SoloLives)
                frame.Signals.GameEnded(OpposingTeam);
        }
        frame.Open(MarkInfos).Clear();
        var passive = frame.Find<PassiveAbility>(entity);
        if (passive == null) return;
        if (passive->Passive.Field == PassiveAbilityData.TIDEPOWER)
        {
            ref var tide = ref passive->Passive.TidePower;
            tide.Time = tide.Cooldown;
            tide.StateActive = false;
        }
        else if (passive->Passive.Field == PassiveAbilityData.POLARICE)
        {
            frame.Destroy(passive->Passive.PolarIce.Projectile);
        }
    }

    /// <summary>Number of deaths that lose a one-on-one match.</summary>
    public const int SoloLives = 3;

    /// <summary>
    /// Places a hero at its spawn point with full health and energy, at the start of the match and after each death.
    /// </summary>
    public void SpawnHero(Frame frame, EntityRef entity)
    {
        PlaceAtSpawn(frame, entity);
        var collider = frame.Find<PhysicsCollider2D>(entity);
        if (collider != null) collider->IsTrigger = false;

        bool isLeft = TeamID == 0;
        var abilities = frame.Find<Abilities>(entity);
        if (abilities != null)
        {
            foreach (ref var ability in frame.Open(abilities->Abilitys)) ability.ResetData();
            abilities->MoveDirection = isLeft ? 1 : -1;
            abilities->Direction = new(abilities->MoveDirection, 0);
        }
        var controller = frame.Find<KCC>(entity);
        if (controller != null) controller->FaceRight = isLeft;

        Cooldown = 0;
        TimeSinceCooldown = 0;
        BaseStats.Health.Value = BaseStats.Health.MaxValue;
        BaseStats.Energy.Value = BaseStats.Energy.MaxValue;
        frame.Events.OnRevive(entity);
    }

    public void PlaceAtSpawn(Frame frame, EntityRef entity)
    {
        var body = frame.Find<Transform2D>(entity);
        var player = frame.Find<PlayerData>(entity);
        if (body == null || player == null) return;
        body->Position = frame.LanePaths.GetHeroSpawnPoint(TeamID, (int)player->Index);
        ForceTeleport();
    }

    /// <summary>Ends the cooldown of an ability, and the hero's automatic attacks.</summary>
    public static void ResetCd(Frame frame, EntityRef hero, AbilityType type)
    {
        var abilities = frame.Find<Abilities>(hero);
        if (abilities == null) return;
        var ability = abilities->GetAbility(frame, type);
        if (ability != null) ability->TimeControl.Time = 0;
        abilities->IsAutoAttack = false;
    }
}

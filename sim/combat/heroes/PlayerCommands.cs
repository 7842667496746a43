using Velmora.Engine;

namespace Velmora.Sim;

// Handles the commands of players: everything except walking and casting. A player can send one command per tick.
public sealed unsafe partial class HeroMovementSystem : ISignalOptionSkillCommand
{
    /// <summary>A time in seconds that is longer than any match.</summary>
    static readonly Fp UnlimitedTime = 999999;

    /// <summary>Gold that the player gets on request in practice mode.</summary>
    const int PracticeCoins = 1000;

    public void InputCommand(Frame frame)
    {
        foreach (var entity in frame.With<Transform2D, KCC, PlayerData, CharacterData, Abilities>().SkipCulled())
        {
            var hero = new Hero(frame, entity);
            switch (frame.GetPlayerCommand(hero.Slot))
            {
                case PracticeSettingCommand command: ApplyPracticeSettings(frame, hero, command); break;
                case InputMessageCommand command: BroadcastMessage(frame, hero, command); break;
                case SettingsCommand command: ApplySettings(hero, command); break;
                case OptionSkillCommand command: HandleOptions(frame, hero, command); break;
                case SurrenderCommand command: SurrenderVotes.HandleCommand(frame, hero, command); break;
                case NoviceGuidanceCommand when frame.IsTutorial:
                    frame.Signals.GameEnded(hero.Unit.TeamID);
                    SurrenderVotes.DestroyPalace(frame, 1);
                    break;
                case RaiseCommand command: Raise(frame, hero, command); break;
            }
        }
    }

    static void ApplyPracticeSettings(Frame frame, in Hero hero, PracticeSettingCommand command)
    {
        if (frame.Config.Mode.Seats > 1) return;
        ref var unit = ref hero.Unit;
        unit.IsInvincible = command.IsInvincible;
        unit.InvincibleTime = command.IsInvincible ? UnlimitedTime : 0;
        unit.IsCooling = command.IsCooling;
        if (command.IsCooling)
            foreach (ref var ability in frame.Open(hero.Abilities.Abilitys))
                if (!ability.Type.IsAttack) ability.TimeControl.Time = 0;
        if (command.IsLevelUp) unit.AddXPAndCoin(frame, hero.Entity, unit.GetLevelXP(unit.Level + 1), 0);
        if (command.IsResetLevel) unit.ResetLevel(frame, hero.Entity, hero.Slot);
        if (command.IsAddCoins) unit.Coins += PracticeCoins;
        foreach (var other in frame.With<PlayerData>())
            if (other != hero.Entity) frame.Get<PlayerData>(other).IsAiDisable = command.IsAiDisable;
    }

    static void BroadcastMessage(Frame frame, in Hero hero, InputMessageCommand command)
    {
        if (!frame.IsVerified || !command.IsEnabled) return;
        frame.Events.MessageBroadcast(hero.Entity, new()
        {
            Index = command.Index,
            TeamType = (int)command.TeamType,
            Type = (int)command.Type,
            IsEnabled = command.IsEnabled,
            Content = QString64.Truncate(command.Content),
        });
        BotHeroes.FollowSignal(frame, hero, command.Type);
    }

    static void ApplySettings(in Hero hero, SettingsCommand command)
    {
        if (command.AutoAttackMode != 0) hero.Abilities.AutoAttackMode = command.AutoAttackMode;
        if (command.AttackLockFixed != 0) hero.Abilities.IsAttackLockFixed = command.AttackLockFixed == 1;
    }

    static void HandleOptions(Frame frame, in Hero hero, OptionSkillCommand command)
    {
        if (!RecallOrRecover(frame, hero, command.BackToCity, command.Recovery)) return;
        if (!frame.IsVerified || command.LevelUpSkillId < 1) return;
        if (hero.Unit.TeamID == 0 && frame.IsTutorial)
            frame.CompleteStep(ref frame.Global.NoviceGuidance.LearningSkill, hero.Entity, TutorialLesson.Move);
        if (hero.Unit.HasSkillPoint && hero.Unit.LevelUpSkill(command.LevelUpSkillId))
            frame.Events.PlayCommonSfx(hero.Entity, CommonSfxType.SkillLevelUp);
    }

    /// <summary>
    /// Starts a recall or uses the recovery ability. Returns false if the hero can't recall now. The caller then
    /// ignores the rest of the command.
    /// </summary>
    static bool RecallOrRecover(Frame frame, in Hero hero, bool backToCity, bool recovery)
    {
        if (backToCity && !hero.Recall()) return false;
        if (recovery && !hero.Unit.IsDead)
            hero.Abilities.Recovery.SetInputData(frame, FpVec2.Zero, hero.Entity, EntityRef.None, hero.Unit.TeamID,
                FpVec2.Zero);
        return true;
    }

    /// <summary>Handles a bot's command. Bots don't need skill points to learn skills.</summary>
    public void OptionSkillCommand(Frame frame, PlayerRef player, bool backToCity, bool recovery, Fp levelUpSkillId)
    {
        var entity = GetHeroEntity(frame, player.Slot);
        if (entity.IsNone) return;
        var hero = new Hero(frame, entity);
        if (!RecallOrRecover(frame, hero, backToCity, recovery)) return;
        if (!frame.IsVerified || levelUpSkillId < 1) return;
        hero.Unit.LevelUpSkill((int)levelUpSkillId);
        frame.Events.PlayCommonSfx(entity, CommonSfxType.SkillLevelUp);
    }

    /// <summary>
    /// Raises a player's stake, which decides the player's share of the pot. Only the amounts offered on screen are
    /// accepted.
    /// </summary>
    static void Raise(Frame frame, in Hero hero, RaiseCommand command)
    {
        ref Fp stake = ref hero.Player.RaiseCount;
        if (frame.Config.MatchModeType != MatchModeType.LadderMatching
            || frame.Global.GameTime > RuntimeConfig.RaiseUntil + RuntimeConfig.RaiseGrace) return;
        Fp increase = command.RaiseCount - stake;
        if (increase != (int)increase || !RuntimeConfig.RaiseSteps.Contains((int)increase)) return;
        stake = command.RaiseCount;
        frame.Events.Raise(hero.Entity, stake);
    }

    /// <summary>Returns the level up to which a hero can learn each skill.</summary>
    /// <param name="level">level of the hero, from 1</param>
    public static void GetCurMaxSkillLevel(int level, out int skill1Max, out int skill2Max, out int skill3Max)
    {
        skill1Max = CharacterData.MaxSkillLevel(level - 1, 1);
        skill2Max = CharacterData.MaxSkillLevel(level - 1, 2);
        skill3Max = CharacterData.MaxSkillLevel(level - 1, 3);
    }
}

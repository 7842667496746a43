using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Lets bots control the heroes of absent players, and coordinates the bots of each team.</summary>
public sealed unsafe partial class AISystem : GameSystem, ISignalOnComponentAdded<AiConfig>
{
    public override void Update(Frame frame)
    {
        foreach (var entity in frame.With<Transform2D, KCC, PlayerData, CharacterData, Abilities, Score>().SkipCulled())
        {
            if (frame.IsVerified) TakeOverOrRelease(frame, entity);
            var bot = frame.Find<AiConfig>(entity);
            if (bot == null) continue;
            if (bot->RandomTimed > 0) bot->RandomTimed -= frame.DeltaTime;
            if (bot->GankTimed < 0)
            {
                GankAI(frame);
                bot->GankTimed = bot->GankTime;
            }
            else bot->GankTimed -= frame.DeltaTime;
        }
        AvoidAttackTowerAI(frame);
    }

    static void TakeOverOrRelease(Frame frame, EntityRef entity)
    {
        ref var player = ref frame.Get<PlayerData>(entity);
        if (player.Player.IsNone) return;
        int flags = frame.GetPlayerInputFlags(player.Player.Slot);
        bool isAbsent = (flags & SlotTick.NotPresent) != 0;
        // In a local match, a bot's slot can look like that of a present player. The bot keeps its hero.
        bool isLocalBot = flags == 0 && frame.Config.GameNetMode == GameNetMode.Local;
        if (isAbsent) frame.Get<Score>(entity).HangUpTime += frame.DeltaTime;
        else if (isLocalBot) return;
        if (player.AITakeover == isAbsent) return;
        player.AITakeover = isAbsent;
        if (isAbsent) BotHeroes.BeginTakeOver(ref frame.Get<CharacterData>(entity));
        frame.Events.ChangePlayerAITakeoverStatus(entity, isAbsent);
    }

    public void OnAdded(Frame frame, EntityRef entity, ref AiConfig bot) => bot.GankTeam = frame.NewList<EntityRef>();
}

/*
 * Carries what the local player does into the simulation by two routes. The session calls Poll to
 * get a packed input, which is built from the static fields of InputManager and then cleared there
 * so that the next waiting press can follow. Everything else travels as commands through
 * SendCommand: event listeners registered in OnCreate send purchases, settings, messages and
 * votes, while OnUpdate sends requests to heal, return to base or improve a skill. SendCommand
 * refuses to send while the player is only watching or has no data in the predicted frame.
 */
using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Sends the player's input of each tick, and their commands, to the simulation.</summary>
public sealed class LocalInputNew : Component
{
    /// <summary>
    /// A message requested before this pause has passed is dropped, not queued.
    /// </summary>
    const float MessagePause = .5f;

    /// <summary>
    /// The practice settings: whether the hero takes no damage, whether its skills have no cooldown, and whether bots
    /// stand still.
    /// </summary>
    bool isInvincible, isCooling, isAiDisable;

    int autoAttackMode = 1;                             // attacks prefer the lowest health: 1 in percent, 2 in points
    int attackLockFixed = 1;                            // 1: the hero keeps its target, 2: it may choose another
    float sendMessageCD;                                // seconds until the player may send another message
    /// <summary>
    /// The result of the previous Poll, kept so that the trace records an input only when it
    /// changes.
    /// </summary>
    UInt128 lastInput;
    Node? hangUpPrompt;                                 // the warning that the hero is idle

    protected override void OnCreate()
    {
        hangUpPrompt = Node.FindOrNull("hangUpPrompt");
        if (MatchSimulation.Session is { } session) session.PollInput = _ => Poll();
        Subscribe(EventTypeName.SEND_MESSAGE, SendMessage);
        Subscribe(EventTypeName.PURCHASE_EQUIPMENT, e => SendCommand(new ShopCommand
        {
            PurchaseEquipment = true, CommodityIndex = (int)GetNumber(e), EquipmentIndex = -1,
        }));
        Subscribe(EventTypeName.SELL_EQUIPMENT, e =>
        {
            // The order in the list matters: first the equipment slot, then the commodity.
            var values = ((IntListData)e.eventParams!).values;
            int slot = values[0], commodity = values[1];
            SendCommand(new ShopCommand { SellEquipment = true, EquipmentIndex = slot, CommodityIndex = commodity });
        });
        Subscribe(EventTypeName.INVINCIBLE_TOGGLE, e => ChangePracticeSetting(ref isInvincible, GetFlag(e)));
        Subscribe(EventTypeName.COOLING, e => ChangePracticeSetting(ref isCooling, GetFlag(e)));
        Subscribe(EventTypeName.AI_DISABLE_TOGGLE, e => ChangePracticeSetting(ref isAiDisable, GetFlag(e)));
        Subscribe(EventTypeName.LEVEL_UP, _ => SendPracticeCommand(new() { IsLevelUp = true }));
        Subscribe(EventTypeName.RESET_LEVEL, _ => SendPracticeCommand(new() { IsResetLevel = true }));
        Subscribe(EventTypeName.ADD_COINS, _ => SendPracticeCommand(new() { IsAddCoins = true }));
        Subscribe(EventTypeName.CHANGE_AUTO_ATTACK_MODE, e => ChangeSetting(ref autoAttackMode, (int)GetNumber(e)));
        Subscribe(EventTypeName.CHANGE_ATTACK_FIXED, e => ChangeSetting(ref attackLockFixed, (int)GetNumber(e)));
        Subscribe(EventTypeName.SURRENDER_INITIATE, e =>
        {
            // A false flag sends nothing, so only a confirmed request starts a surrender.
            if (GetFlag(e)) SendCommand(new SurrenderCommand { IsSurrender = true });
        });
        Subscribe(EventTypeName.SURRENDER_VOTE,
            e => SendCommand(new SurrenderCommand { IsAgree = GetFlag(e), IsRefuse = !GetFlag(e) }));

        void Subscribe(string name, UEventListener.EventListenerDelegate handler) =>
            Node.Attach(new Listener(name, handler));
    }

    static bool GetFlag(UEvent e) => ((BoolData)e.eventParams!).value;
    static float GetNumber(UEvent e) => ((FloatData)e.eventParams!).value;

    /// <summary>Returns what the local player does in the next tick.</summary>
    UInt128 Poll()
    {
        // On a mirrored map, x changes its sign for both walking and aiming: a stick at (0.6, 0.8)
        // is sent as (-0.6, 0.8).
        float mirrorFactor = GameManager.Instance?.isMirrorFlip == true ? -1 : 1;
        // Adding 1 moves None (-1) to 0 and the attack (3) to 4, so each ID fits an unsigned byte.
        var input = new Input
        {
            Direction = Encode(InputManager.inputUV * new Vector2(mirrorFactor, 1)),
            // In these fields, 0 stands for none.
            curPressedSkillId = (byte)(InputManager.pressedSkillId + 1),
            cancelSkillId = (byte)(InputManager.cancelSkillId + 1),
            skillId = (byte)(InputManager.skillId + 1), LockHeroId = (byte)(InputManager.portraitLockId + 1),
            IsAttackMinion = InputManager.isAttackMinion ? (byte)1 : (byte)0,
            IsAttackTowerBase = InputManager.isAttackTowerBase ? (byte)1 : (byte)0,
        };
        if (InputManager.skillId != InputManager.None)
        {
            // The direction is packed into one byte, so the length of the aim travels separately.
            // An aim of (3, 4) on a mirrored map becomes (-3, 4) with a distance of 5.
            var aim = InputManager.skillPos * new Vector2(mirrorFactor, 1);
            input.AbilityDirection = Encode(aim);
            input.AbilityDistance = (Fp)(double)aim.Length();
        }
        if (hangUpPrompt != null && (input.skillId != 0 || input.Direction != 0)) hangUpPrompt.Visible = false;
        // Must come after all reads above, because it overwrites skillId and skillPos with the
        // next waiting press, or with none.
        InputManager.ResetInput();
        // BitCast throws if the sizes differ, so Input must stay exactly 16 bytes when its fields
        // change.
        var packedInput = Unsafe.BitCast<Input, UInt128>(input);
        if (Screen.Trace.IsOn && packedInput != lastInput) Screen.Trace.WriteRecord("input", input);
        lastInput = packedInput;
        return packedInput;
    }

    static byte Encode(Vector2 direction) =>
        Input.ConvertDirectionSet(new((Fp)(double)direction.X, (Fp)(double)direction.Y));

    protected override void OnUpdate(float time)
    {
        // The three requests share one command. Skill 0 is sent as 1, and None as 0. They are
        // cleared afterwards even if SendCommand returned false, so a refused request isn't
        // repeated.
        if (InputManager.isRecovery || InputManager.isBackToCity || InputManager.levelUpSkillId >= 0)
        {
            SendCommand(new OptionSkillCommand
            {
                BackToCity = InputManager.isBackToCity, Recovery = InputManager.isRecovery,
                LevelUpSkillId = InputManager.levelUpSkillId + 1,
            });
            InputManager.isRecovery = false;
            InputManager.isBackToCity = false;
            InputManager.levelUpSkillId = InputManager.None;
        }
        if (sendMessageCD > 0) sendMessageCD -= time;
    }

    void SendMessage(UEvent e)
    {
        if (sendMessageCD > 0) return;
        var message = (InputMessageData)e.eventParams!;
        SendCommand(new InputMessageCommand
        {
            IsEnabled = message.IsEnabled, Type = (InputMessageType)message.Type,
            TeamType = (InputMessageTeamType)message.TeamType,
            Index = message.Index, Content = message.Content.ToString(),
        });
        sendMessageCD = MessagePause;
    }

    void ChangePracticeSetting(ref bool setting, bool value)
    {
        // The reference points to one of the fields that SendPracticeCommand reads, so it must be
        // written before the call.
        setting = value;
        SendPracticeCommand(new());
    }

    void SendPracticeCommand(PracticeSettingCommand command)
    {
        // Each practice command repeats all three switches, so adding coins while the hero is
        // invincible still reports it as invincible.
        command.IsInvincible = isInvincible;
        command.IsCooling = isCooling;
        command.IsAiDisable = isAiDisable;
        SendCommand(command);
    }

    void ChangeSetting(ref int setting, int value)
    {
        setting = value;
        // Both settings are sent even if one changed: choosing mode 2 at the start sends 2 and 1.
        SendCommand(new SettingsCommand { AutoAttackMode = autoAttackMode, AttackLockFixed = attackLockFixed });
    }

    /// <summary>Returns whether the command was sent. Check it before the player pays for something.</summary>
    public static bool SendCommand(INetworkMessage command)
    {
        if (MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame) return false;
        if (!frame.Has<PlayerData>(GameManager.GetLocalPlayer())) return false;
        if (Screen.Trace.IsOn) Screen.Trace.WriteRecord("command " + command.GetType().Name, command);
        MatchSimulation.Send(command);
        return true;
    }
}

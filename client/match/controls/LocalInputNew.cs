using System.Runtime.CompilerServices;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Sends the player's input of each tick, and their commands, to the simulation.</summary>
public sealed class LocalInputNew : Component
{
    const float MessagePause = .5f;

    bool isInvincible, isCooling, isAiDisable;
    int autoAttackMode = 1, attackLockFixed = 1;
    float sendMessageCD;
    UInt128 last;
    Node? hangUpPrompt;

    protected override void OnCreate()
    {
        hangUpPrompt = Node.FindOrNull("hangUpPrompt");
        if (MatchSimulation.Session is { } session) session.PollInput = _ => Poll();
        Subscribe(EventTypeName.SEND_MESSAGE, SendMessage);
        Subscribe(EventTypeName.PURCHASE_EQUIPMENT, e =>
            SendCommand(new ShopCommand { PurchaseEquipment = true, CommodityIndex = (int)GetNumber(e),
                EquipmentIndex = -1 }));
        Subscribe(EventTypeName.SELL_EQUIPMENT, e =>
        {
            var sold = ((IntListData)e.eventParams!).values;
            SendCommand(new ShopCommand { SellEquipment = true, EquipmentIndex = sold[0], CommodityIndex = sold[1] });
        });
        Subscribe(EventTypeName.INVINCIBLE_TOGGLE, e => { isInvincible = Flag(e); Practice(new()); });
        Subscribe(EventTypeName.COOLING, e => { isCooling = Flag(e); Practice(new()); });
        Subscribe(EventTypeName.AI_DISABLE_TOGGLE, e => { isAiDisable = Flag(e); Practice(new()); });
        Subscribe(EventTypeName.LEVEL_UP, _ => Practice(new() { IsLevelUp = true }));
        Subscribe(EventTypeName.RESET_LEVEL, _ => Practice(new() { IsResetLevel = true }));
        Subscribe(EventTypeName.ADD_COINS, _ => Practice(new() { IsAddCoins = true }));
        Subscribe(EventTypeName.CHANGE_AUTO_ATTACK_MODE, e => { autoAttackMode = (int)GetNumber(e); Settings(); });
        Subscribe(EventTypeName.CHANGE_ATTACK_FIXED, e => { attackLockFixed = (int)GetNumber(e); Settings(); });
        Subscribe(EventTypeName.SURRENDER_INITIATE, e => { if (Flag(e))
            SendCommand(new SurrenderCommand { IsSurrender = true }); });
        Subscribe(EventTypeName.SURRENDER_VOTE,
            e => SendCommand(new SurrenderCommand { IsAgree = Flag(e), IsRefuse = !Flag(e) }));

        void Subscribe(string name, UEventListener.EventListenerDelegate hear) => Node.Attach(new Listener(name, hear));
    }

    static bool Flag(UEvent e) => ((BoolData)e.eventParams!).value;
    static float GetNumber(UEvent e) => ((FloatData)e.eventParams!).value;

    /// <summary>Returns what the local player does in the next tick.</summary>
    UInt128 Poll()
    {
        float side = GameManager.Instance?.isMirrorFlip == true ? -1 : 1;
        var input = new Input
        {
            Direction = Encode(InputManager.inputUV * new Vector2(side, 1)),
            curPressedSkillId = (byte)(InputManager.pressedSkillId + 1),
            cancelSkillId = (byte)(InputManager.cancelSkillId + 1),
            skillId = (byte)(InputManager.skillId + 1), LockHeroId = (byte)(InputManager.portraitLockId + 1),
            IsAttackMinion = InputManager.isAttackMinion ? (byte)1 : (byte)0,
            IsAttackTowerBase = InputManager.isAttackTowerBase ? (byte)1 : (byte)0,
        };
        if (InputManager.skillId != InputManager.None)
        {
            var aim = InputManager.skillPos * new Vector2(side, 1);
            (input.AbilityDirection, input.AbilityDistance) = (Encode(aim), (Fp)(double)aim.Length());
        }
        if (hangUpPrompt != null && (input.skillId != 0 || input.Direction != 0)) hangUpPrompt.Visible = false;
        InputManager.ResetInput();
        var packed = Unsafe.BitCast<Input, UInt128>(input);
        if (Screen.Trace.IsOn && packed != last) Screen.Trace.Record("input", input);
        return last = packed;
    }

    static byte Encode(Vector2 direction) =>
        Input.ConvertDirectionSet(new((Fp)(double)direction.X, (Fp)(double)direction.Y));

    protected override void OnUpdate(float time)
    {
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

    void Practice(PracticeSettingCommand command)
    {
        command.IsInvincible = isInvincible;
        command.IsCooling = isCooling;
        command.IsAiDisable = isAiDisable;
        SendCommand(command);
    }

    void Settings() =>
        SendCommand(new SettingsCommand { AutoAttackMode = autoAttackMode, AttackLockFixed = attackLockFixed });

    /// <summary>Returns whether the command was sent. Check it before the player pays for something.</summary>
    public static bool SendCommand(IWire command)
    {
        if (MatchSimulation.IsWatching || MatchSimulation.Predicted is not { } frame
            || !frame.Has<PlayerData>(GameManager.GetLocalPlayer())) return false;
        if (Screen.Trace.IsOn) Screen.Trace.Record("command " + command.GetType().Name, command);
        MatchSimulation.Send(command);
        return true;
    }
}

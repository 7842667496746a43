namespace Velmora.Client.Core;

/// <summary>
/// The names of the events on the client's event bus. The comment at the end of a line names the type of the payload;
/// without one, the event has no payload.
/// </summary>
public static class EventTypeName
{
    /// <summary>A hero speaks a line.</summary>
    public const string PLAY_VOICEOVER = "play_voiceover";                                    // PlayVoiceoverEventData
    public const string HUD_TOGGLE = "hud_toggle";                                            // BoolData
    public const string HEALTH_TOGGLE = "health_toggle";                                      // never raised
    public const string SKILL_INDICATOR_TOGGLE = "skill_indicator_toggle";                    // BoolData

    /// <summary>Shows or hides the joystick and the attack buttons.</summary>
    public const string CONTROLLER_TOGGLE = "controller_toggle";                              // BoolData

    /// <summary>Shows or hides the effects on the attack buttons.</summary>
    public const string CONTROLLER_TOGGLE_FX = "controller_toggle_FX";                        // BoolData
    public const string SHOW_PLAYER_TOGGLE = "show_player_toggle";                            // never raised
    public const string INVINCIBLE_TOGGLE = "invincible_toggle";                              // BoolData

    /// <summary>The volume of the music, from 0 to 1.</summary>
    public const string MUSIC_VALUE_SLIDER = "music_value_slider";                            // FloatData

    /// <summary>Raises the hero's level in practice.</summary>
    public const string LEVEL_UP = "level_up";
    public const string RESET_LEVEL = "reset_level";

    /// <summary>Whether skills have no cooldown in practice.</summary>
    public const string COOLING = "cooling";                                                  // BoolData

    /// <summary>Whether bots stand still.</summary>
    public const string AI_DISABLE_TOGGLE = "ai_disable";                                     // BoolData

    /// <summary>Whether a spectator moves the camera freely.</summary>
    public const string SCREEN_VIEW = "screen_view";                                          // BoolData

    /// <summary>A spectator follows another hero.</summary>
    public const string CHANGE_PLAYER = "change_player";

    /// <summary>The speed of a replay; 0 pauses it.</summary>
    public const string REPLAY_SPEED = "replay_speed";                                        // FloatData

    /// <summary>Jumps to a position in a replay, from 0 to 1.</summary>
    public const string REPLAY_SLIDER = "replay_slider";                                      // FloatData

    /// <summary>The index of the equipment in the shop.</summary>
    public const string PURCHASE_EQUIPMENT = "purchase_equipment";                            // FloatData

    /// <summary>
    /// The slot in which the hero carries the equipment, then the index of the equipment in the shop.
    /// </summary>
    public const string SELL_EQUIPMENT = "sell_equipment";                                    // IntListData

    /// <summary>Gives the hero gold in practice.</summary>
    public const string ADD_COINS = "add_coins";

    /// <summary>Starts the battle music.</summary>
    public const string MUSIC_BATTLE_TOGGLE = "music_battle_toggle";
    public const string MUSIC_STOP = "music_stop";

    /// <summary>Plays a line of the announcer, which <see cref="EventAnnounceParam"/> names.</summary>
    public const string ANNOUNCE_VOICE = "announce_voice";                                    // string

    /// <summary>Plays a team mate's signal. The payload names a file in data/sounds/signals.</summary>
    public const string CALL_VOICE = "call_voice";                                            // string

    public const string SEND_MESSAGE = "send_message";                                        // InputMessageData

    /// <summary>The player asks the team to surrender. The payload is always true.</summary>
    public const string SURRENDER_INITIATE = "surrender_initiate";                            // BoolData

    /// <summary>Whether the player agrees to surrender.</summary>
    public const string SURRENDER_VOTE = "surrender_vote";                                    // BoolData

    // The events below report changed settings. Each contains the value that the device stores.

    /// <summary>Whether the player can choose their target with portraits of the opponents.</summary>
    public const string CHANGE_PORTRAIT_LOCK = "change_portrait_lock";                        // FloatData

    /// <summary>The kind of target that attacks prefer: a value of <see cref="Sim.AutoAttackPriority"/>.</summary>
    public const string CHANGE_AUTO_ATTACK_MODE = "change_auto_attack_mode";                  // FloatData

    /// <summary>Whether the basic attack shows its range.</summary>
    public const string CHANGE_ATTACK_INDICATOR = "change_attack_indicator";                  // FloatData

    /// <summary>How the joystick follows the finger.</summary>
    public const string CHANGE_ANALOG_MODE = "change_analog_mode";                            // FloatData

    /// <summary>How fast dragging moves the camera.</summary>
    public const string CHANGE_DRAG_FIELD_SENSITIVITY = "change_drag_field_sensitivity";      // FloatData

    /// <summary>Whether attacks stay on one target.</summary>
    public const string CHANGE_ATTACK_FIXED = "change_attack_fixed";                          // FloatData
}

/// <summary>The announcer's lines.</summary>
public static class EventAnnounceParam
{
    public const string WELCOME = "announce_welcome";
    public const string FIRST_BLOOD = "announce_first_blood";
    public const string DOUBLE_KILL = "announce_double_blood";
    public const string TRIPLE_KILL = "announce_triple_blood";
    public const string ACED = "announce_aced";                          // never played
    public const string AN_ALLY_SLAIN = "announce_an_ally_slain";
    public const string AN_ENEMY_SLAIN = "announce_an_enemy_slain";
    public const string YOU_SLAIN_ENEMY = "announce_you_slain_enemy";
    public const string YOU_BEEN_SLAIN = "announce_you_been_slain";
    public const string DEFEAT = "announce_defeat";
    public const string VICTORY = "announce_victory";

    // From here to GODLIKE: the hero has killed three or more opponents without dying.
    public const string KILLING_SPREE = "announce_killing_spree";
    public const string DOMINATING = "announce_dominating";
    public const string LEGENDARY = "announce_legendary";
    public const string MEGA_KILL = "announce_mega_kill";
    public const string MONSTER_KILL = "announce_monster_kill";
    public const string RAMPAGE = "announce_rampage";                    // never played
    public const string UNSTOPPABLE = "announce_unstoppable";
    public const string WICKED_SICK = "announce_wicked_sick";
    public const string GODLIKE = "announce_godlike";

    /// <summary>The player's hero dies after many kills in a row.</summary>
    public const string SHUTDOWN = "announce_shutdown";

    /// <summary>A tower of the opponents collapses.</summary>
    public const string DESTROY_TOWER = "announce_destroy_tower";

    /// <summary>A tower of the player's own team collapses.</summary>
    public const string TOWER_DESTROYED = "announce_tower_destroyed";
}

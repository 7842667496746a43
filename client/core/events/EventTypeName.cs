namespace Velmora.Client.Core;

/// <summary>The event names of the bus, each with the type of its payload.</summary>
public static class EventTypeName
{
    public const string PLAY_VOICEOVER = "play_voiceover";                                    // PlayVoiceoverEventData
    public const string HUD_TOGGLE = "hud_toggle";                                            // BoolData
    public const string HEALTH_TOGGLE = "health_toggle";
    public const string SKILL_INDICATOR_TOGGLE = "skill_indicator_toggle";                    // BoolData
    public const string CONTROLLER_TOGGLE = "controller_toggle";                              // BoolData
    public const string CONTROLLER_TOGGLE_FX = "controller_toggle_FX";                        // BoolData
    public const string SHOW_PLAYER_TOGGLE = "show_player_toggle";
    public const string INVINCIBLE_TOGGLE = "invincible_toggle";                              // BoolData
    public const string MUSIC_VALUE_SLIDER = "music_value_slider";                            // FloatData
    public const string LEVEL_UP = "level_up";
    public const string RESET_LEVEL = "reset_level";
    public const string COOLING = "cooling";                                                  // BoolData
    public const string AI_DISABLE_TOGGLE = "ai_disable";                                     // BoolData
    public const string SCREEN_VIEW = "screen_view";                                          // BoolData
    public const string CHANGE_PLAYER = "change_player";
    public const string REPLAY_SPEED = "replay_speed";                                        // FloatData
    public const string REPLAY_SLIDER = "replay_slider";                                      // FloatData
    public const string PURCHASE_EQUIPMENT = "purchase_equipment";                            // FloatData
    public const string SELL_EQUIPMENT = "sell_equipment";                                    // IntListData
    public const string ADD_COINS = "add_coins";
    public const string MUSIC_BATTLE_TOGGLE = "music_battle_toggle";
    public const string MUSIC_STOP = "music_stop";
    public const string ANNOUNCE_VOICE =
        "announce_voice";                                    // one of EventAnnounceParam
    public const string CALL_VOICE =
        "call_voice";                                            // a team mate's signal: a file in data/sounds/signals
    public const string SEND_MESSAGE = "send_message";                                        // InputMessageData
    public const string CHANGE_PORTRAIT_LOCK = "change_portrait_lock";                        // FloatData
    public const string CHANGE_AUTO_ATTACK_MODE = "change_auto_attack_mode";                  // FloatData
    public const string CHANGE_ATTACK_INDICATOR = "change_attack_indicator";                  // FloatData
    public const string CHANGE_ANALOG_MODE = "change_analog_mode";                            // FloatData
    public const string CHANGE_DRAG_FIELD_SENSITIVITY = "change_drag_field_sensitivity";      // FloatData
    public const string CHANGE_ATTACK_FIXED = "change_attack_fixed";                          // FloatData
    public const string SURRENDER_INITIATE = "surrender_initiate";                            // BoolData
    public const string SURRENDER_VOTE = "surrender_vote";                                    // BoolData
}

/// <summary>The announcer's lines.</summary>
public static class EventAnnounceParam
{
    public const string WELCOME = "announce_welcome";
    public const string FIRST_BLOOD = "announce_first_blood";
    public const string DOUBLE_KILL = "announce_double_blood";
    public const string TRIPLE_KILL = "announce_triple_blood";
    public const string ACED = "announce_aced";
    public const string AN_ALLY_SLAIN = "announce_an_ally_slain";
    public const string AN_ENEMY_SLAIN = "announce_an_enemy_slain";
    public const string YOU_SLAIN_ENEMY = "announce_you_slain_enemy";
    public const string YOU_BEEN_SLAIN = "announce_you_been_slain";
    public const string DEFEAT = "announce_defeat";
    public const string VICTORY = "announce_victory";
    public const string KILLING_SPREE = "announce_killing_spree";
    public const string DOMINATING = "announce_dominating";
    public const string LEGENDARY = "announce_legendary";
    public const string MEGA_KILL = "announce_mega_kill";
    public const string MONSTER_KILL = "announce_monster_kill";
    public const string RAMPAGE = "announce_rampage";
    public const string UNSTOPPABLE = "announce_unstoppable";
    public const string WICKED_SICK = "announce_wicked_sick";
    public const string GODLIKE = "announce_godlike";
    public const string SHUTDOWN = "announce_shutdown";
    public const string DESTROY_TOWER = "announce_destroy_tower";
    public const string TOWER_DESTROYED = "announce_tower_destroyed";
}

/*
 * Tells the engine how to run a match: which component types and commands exist, how large the
 * global state is, and how to create the player record, the systems and the scratch object. The
 * two lists are built once per instance, while the factory methods run on each call. No match
 * state is kept here; methods that need some work on the frame passed to them.
 */
using System.Runtime.CompilerServices;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Describes the game to the engine: its components, commands and systems.</summary>
public sealed class MatchRules : GameRules
{
    public override IReadOnlyList<ComponentKind> Components { get; } =
    [
        ComponentKind.Of<Abilities>(),
        ComponentKind.Of<AiConfig>(),
        ComponentKind.Of<CharacterData>(),
        ComponentKind.Of<Fruit>(),
        ComponentKind.Of<Grass>(),
        ComponentKind.Of<GrowCollider>(),
        ComponentKind.Of<HFSMAgent>(),
        ComponentKind.Of<Inventory>(),
        ComponentKind.Of<ItemData>(),
        ComponentKind.Of<KCC>(),
        ComponentKind.Of<MinionAI>(),
        ComponentKind.Of<MovablePassage>(),
        ComponentKind.Of<PassiveAbility>(),
        ComponentKind.Of<PlayerData>(),
        ComponentKind.Of<Score>(),
        ComponentKind.Of<Spawner>(),
        ComponentKind.Of<TowerData>(),
    ];

    public override Type Globals => typeof(Globals);
    /// <summary>
    /// Measured from the struct itself, padding included, so it follows changes to the fields of
    /// Globals.
    /// </summary>
    public override int GlobalsSize => Unsafe.SizeOf<Globals>();

    /// <summary>All commands, in the order of their numbers on the wire.</summary>
    public override IReadOnlyList<Func<INetworkMessage>> Commands { get; } =
    [
        () => new InputMessageCommand(), () => new NoviceGuidanceCommand(), () => new PracticeSettingCommand(),
        () => new RaiseCommand(), () => new SettingsCommand(), () => new OptionSkillCommand(), () => new ShopCommand(),
        () => new PinnedMessage(), () => new StartImmediately(), () => new SurrenderCommand(),
    ];

    public override INetworkMessage NewRecord() => new RuntimePlayer();
    public override GameSystem[] CreateSystems() => SystemSetup.CreateSystems();
    public override object CreateTemporaryLists() => new MatchScratch();

    /// <summary>
    /// Reinterprets the 16 raw bytes without converting them. BitCast throws if the sizes differ,
    /// so Input must stay exactly 16 bytes long.
    /// </summary>
    public override void SetInput(Frame frame, int slot, UInt128 input) =>
        frame.SetPlayerInput(slot, Unsafe.BitCast<UInt128, Input>(input));

    /// <summary>
    /// If the map's user asset is null or not a LanePaths, nothing is populated and no error is
    /// raised.
    /// </summary>
    public override void Populate(Frame frame) => (frame.Map.UserAsset as LanePaths)?.Populate(frame);

    public override MapAsset? FindMap(Frame frame) => frame.Assets.Find(frame.Config.Map);
}

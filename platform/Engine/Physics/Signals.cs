namespace Velmora.Engine;

/// <summary>A trigger contact between two entities. If the first entity touches a wall, the second is none.</summary>
public readonly record struct TriggerInfo2D(EntityRef Entity, EntityRef Other);

/// <summary>
/// A trigger contact has begun. The signal is sent once for each of the two entities, as
/// <see cref="TriggerInfo2D.Entity"/>.
/// </summary>
public interface ISignalOnTriggerEnter2D { void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info); }

/// <summary>A trigger contact that began in an earlier tick continues.</summary>
public interface ISignalOnTrigger2D { void OnTrigger2D(Frame frame, in TriggerInfo2D info); }

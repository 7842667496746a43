namespace Velmora.Engine;

/// <summary>A trigger contact as one of the two sides sees it. For a wall, the other side is none.</summary>
public readonly record struct TriggerInfo2D(EntityRef Entity, EntityRef Other);

/// <summary>
/// A trigger contact has begun. It is sent twice, with each side as <see cref="TriggerInfo2D.Entity"/> once.
/// </summary>
public interface ISignalOnTriggerEnter2D { void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info); }

/// <summary>A trigger contact that began in an earlier tick continues.</summary>
public interface ISignalOnTrigger2D { void OnTrigger2D(Frame frame, in TriggerInfo2D info); }

namespace Velmora.Engine;

/// <summary>A contact as one of the two sees it. The other is none when it is a wall.</summary>
public readonly record struct TriggerInfo2D(EntityRef Entity, EntityRef Other);

/// <summary>A contact with a trigger has begun. Each of the two is reported as <see cref="TriggerInfo2D.Entity"/> once.</summary>
public interface ISignalOnTriggerEnter2D { void OnTriggerEnter2D(Frame frame, in TriggerInfo2D info); }

/// <summary>A contact that began in an earlier tick goes on.</summary>
public interface ISignalOnTrigger2D { void OnTrigger2D(Frame frame, in TriggerInfo2D info); }

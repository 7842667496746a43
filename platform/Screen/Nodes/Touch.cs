namespace Velmora.Screen.Nodes;

public enum TouchPhase { Down, Move, Up, Cancel }

/// <summary>
/// The movement of one finger. <see cref="Id"/> is 0 for the mouse and
/// counts from 1 for fingers. Positions are in canvas units.
/// </summary>
public readonly record struct Touch(int Id, TouchPhase Phase, Vector2 Position, Vector2 Start);

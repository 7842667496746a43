namespace Velmora.Screen.Nodes;

public enum Phase { Down, Move, Up, Cancel }

/// <summary>What one finger does. <see cref="Id"/> 0 is the mouse, real fingers count from 1; places are canvas units.</summary>
public readonly record struct Touch(int Id, Phase Phase, Vector2 At, Vector2 Start);

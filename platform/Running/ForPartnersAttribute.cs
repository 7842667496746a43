namespace Velmora.Running;

/// <summary>The game itself has no use for it. Partners know it by this name, so it stays.</summary>
[AttributeUsage(AttributeTargets.All)]
public sealed class ForPartnersAttribute : Attribute;

namespace Velmora.Running;

/// <summary>
/// Marks a member that the game itself doesn't use. Partners rely on it, so it must be kept.
/// </summary>
[AttributeUsage(AttributeTargets.All)]
public sealed class PartnerApiAttribute : Attribute;

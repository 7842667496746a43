namespace Velmora.Running;

/// <summary>
/// A mark for members that the game itself doesn't use. Partners rely on their names, so they must stay.
/// </summary>
[AttributeUsage(AttributeTargets.All)]
public sealed class PartnerApiAttribute : Attribute;

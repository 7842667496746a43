using System.Reflection;

namespace Velmora.Client.Tests;

/// <summary>Several games run in one process and never meet by accident.</summary>
public sealed class GameTests
{
    [Fact]
    public void What_can_change_belongs_to_a_game()
    {
        var types = typeof(MenuManager).Assembly.GetTypes().Where(static type => !type.Name.Contains('<'));
        var fields = types.SelectMany(
            static type => type.GetFields(BindingFlags.Static | BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly));
        var loose = fields.Where(static field => !field.IsLiteral && (!field.IsInitOnly || CanChange(field.FieldType)));
        Assert.Equal("", string.Join('\n', loose.Select(static field => $"{field.DeclaringType!.Name}.{field.Name} can change: make it an Own, or read-only")));
    }

    /// <summary>Collections, and classes of the game with a field that isn't read-only. What a class is made with stays.</summary>
    static bool CanChange(Type type) => type.GetMethod("Clear", []) != null || type.Assembly == typeof(MenuManager).Assembly && type.IsClass
        && type.GetFields(BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic)
            .Any(static field => !field.IsInitOnly && !field.Name.EndsWith(">P"));
}

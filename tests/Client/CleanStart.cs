using System.Collections;
using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Tests;
using Xunit.Abstractions;
using Xunit.Sdk;

namespace Velmora.Client.Tests;

/// <summary>
/// Each test begins as the program does: whatever is static is as new, so nobody is signed in, and nothing is remembered or
/// listened to. What the test leaves under way waits for its <see cref="Loop"/>, which ends with it.
/// </summary>
public sealed class CleanStart(IMessageSink sink) : Watched(sink)
{
    static readonly Assembly game = typeof(MenuManager).Assembly;

    /// <summary>Of what the game stands on, those that say who listens.</summary>
    static readonly Type[] heard = [typeof(MainLoop), typeof(Faults), typeof(Trace), typeof(Simulation.Log)];

    static readonly Action[] renewals = [.. game.GetTypes().Where(static type => !type.ContainsGenericParameters && !type.Name.Contains('<')).Concat(heard).SelectMany(static type => Renew(type))];

    /// <summary>The running test's: brings the answers of what it has asked.</summary>
    public static MainLoop Loop { get; private set; } = new();

    /// <summary>What makes a class's static fields, or an object's own, as they are now.</summary>
    static IEnumerable<Action> Renew(Type type, object? owner = null)
    {
        foreach (var field in type.GetFields(BindingFlags.Public | BindingFlags.NonPublic | BindingFlags.DeclaredOnly | (owner == null ? BindingFlags.Static : BindingFlags.Instance)))
        {
            if (field.IsLiteral) continue;
            var first = field.GetValue(owner);
            if (!field.IsInitOnly) yield return () => field.SetValue(owner, first);
            if (type.Assembly != game) continue;
            if (first is IEnumerable all && !all.GetEnumerator().MoveNext() && first.GetType().GetMethod("Clear", []) is { } clear) yield return () => clear.Invoke(first, null);
            else if (field.IsInitOnly && first?.GetType() is { IsClass: true } kind && kind.Assembly == game)
                foreach (var inner in Renew(kind, first)) yield return inner;
        }
        if (owner != null && type.BaseType is { } parent && parent.Assembly == game)
            foreach (var inner in Renew(parent, owner)) yield return inner;
    }

    protected override Task<RunSummary> Run(Func<Task<RunSummary>> test) => Task.FromResult(MainLoop.Run(() =>
    {
        Loop = MainLoop.Install();
        foreach (var renew in renewals) renew();
        GameScene.Next = static () => new MainMenu();
        return test();
    }));
}

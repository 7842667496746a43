using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Running;
using Velmora.Sim;

namespace Velmora.Client.Tests;

/// <summary>Several games run in one process and never meet by accident.</summary>
public sealed partial class GameTests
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

    /// <summary>All that the game, its server and the trials are made of.</summary>
    static IEnumerable<Assembly> Assemblies()
    {
        var all = new Dictionary<string, Assembly>();
        void Add(Assembly assembly)
        {
            if (!all.TryAdd(assembly.GetName().Name!, assembly)) return;
            foreach (var other in assembly.GetReferencedAssemblies())
                if (other.Name!.StartsWith(nameof(Velmora), StringComparison.OrdinalIgnoreCase)) Add(Assembly.Load(other));
        }
        Add(typeof(MenuManager).Assembly);
        Add(typeof(Trials.Law).Assembly);
        return all.Values;
    }

    /// <summary>
    /// Whoever reads a name knows what is meant. Grass and what fades out are called the same in a match and where they are shown, and a
    /// PlayerInfo is what partners know by that name.
    /// </summary>
    [Fact]
    public void A_name_means_one_thing()
    {
        var types = Assemblies().SelectMany(static assembly => assembly.GetTypes())
            .Where(static type => !type.IsNested && type.Namespace?.StartsWith(nameof(Velmora)) == true);
        string[] shared = [.. types.GroupBy(static type => type.Name)
            .Where(static same => same.Count() > 1 && same.Key is not ("Grass" or "FadeOut" or "PlayerInfo")).Select(static same => string.Join(", ", same))];
        Assert.True(shared.Length == 0, "Give one of each line another name:\n" + string.Join('\n', shared));
    }

    /// <summary>
    /// He has talked, called a friend, looked at his pages; and all of it is gone with him. What is his alone stands in a
    /// <see cref="PerPlayer{T}"/>.
    /// </summary>
    [Fact, Trait("Needs", "server")]
    public void Who_plays_next_finds_nothing_of_who_was_here_before() => Device.Play(async device =>
    {
        const string said = "Miaumiau";
        var (_, friend) = await device.Befriend();
        string who = UserManager.Instance.ObjectId;
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        foreach (string table in (string[])["friends", "chat", "profile", "rankings", "pass", "history", "mail"])
        {
            Panel.Of(home, table)!.Open();
            device.Screen.Run(.5f, .05f);
            Panel.CloseAll(home);
        }
        MenuManager.Instance!.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => device.IsShown("chatInputField"));
        MenuManager.Instance.Say(said);
        GameLobby.Instance.Say(said);
        GameLobby.Instance.Team.Invite(TapFriendsAPI.Instance.GetFriendInfo(friend.Id)!);
        await device.Until(static () => MenuManager.Instance.RoomTalk.Count > 0);
        Assert.NotEmpty(Traces.Of(Game.Current, who));
        Assert.NotEmpty(Traces.Of(Game.Current, said));

        await LoginManager.Instance!.Logout(device.Screen.App);
        device.Screen.Run(1, .05f);
        string[] left = [.. Traces.Of(Game.Current, who, said, friend.Id)];
        Assert.True(left.Length == 0, string.Join('\n', left));
    });

    /// <summary>Collections, and classes of the game with a field that isn't read-only. What a class is made with stays.</summary>
    static bool CanChange(Type type) => type.GetMethod("Clear", []) != null || type.Assembly == typeof(MenuManager).Assembly && type.IsClass
        && type.GetFields(BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic)
            .Any(static field => !field.IsInitOnly && !field.Name.EndsWith(">P"));
}

using System.Reflection;
using Velmora.Client.Lobby;
using Velmora.Client.Tests.Core;
using Velmora.Running;
using Velmora.Sim;

namespace Velmora.Client.Tests;

/// <summary>
/// Rules for all code: nothing is unused, type names are unique, clients in one process share no data, and a client
/// keeps no data of the previous player.
/// </summary>
public sealed partial class CodeRuleTests
{
    [Fact]
    public void Static_fields_are_immutable_or_belong_to_one_client()
    {
        var types = typeof(MenuManager).Assembly.GetTypes().Where(static type => !type.Name.Contains('<'));
        var mutableFields = types.SelectMany(static type => type.GetFields(UnusedTypeFinder.DeclaredMembers))
            .Where(static field => field.IsStatic && !field.IsLiteral
                && (!field.IsInitOnly || IsMutable(field.FieldType)));
        var errors = mutableFields.Select(static field =>
            $"{field.DeclaringType!.Name}.{field.Name} can change: make it a PerGame, or read-only");
        Assert.Equal("", string.Join('\n', errors));
    }

    /// <summary>Returns all assemblies of the client, its server and the trials.</summary>
    static IEnumerable<Assembly> GetAssemblies()
    {
        var assemblies = new Dictionary<string, Assembly>();
        void Add(Assembly assembly)
        {
            if (!assemblies.TryAdd(assembly.GetName().Name!, assembly)) return;
            foreach (var reference in assembly.GetReferencedAssemblies())
                if (reference.Name!.StartsWith(nameof(Velmora), StringComparison.OrdinalIgnoreCase))
                    Add(Assembly.Load(reference));
        }
        Add(typeof(MenuManager).Assembly);
        Add(typeof(Trials.Law).Assembly);
        return assemblies.Values;
    }

    /// <summary>
    /// Each type name must mean only one thing. There are three exceptions: <c>Grass</c> and <c>FadeOut</c> exist in
    /// the simulation and in the client, and <c>PlayerInfo</c> has to keep its name for partners.
    /// </summary>
    [Fact]
    public void Type_names_are_unique()
    {
        var types = GetAssemblies().SelectMany(static assembly => assembly.GetTypes())
            .Where(static type => !type.IsNested && type.Namespace?.StartsWith(nameof(Velmora)) == true);
        string[] duplicates = [.. types.GroupBy(static type => type.Name)
            .Where(static group => group.Count() > 1 && group.Key is not ("Grass" or "FadeOut" or "PlayerInfo"))
            .Select(static group => string.Join(", ", group))];
        Assert.True(duplicates.Length == 0, "Rename all but one type in each line:\n" + string.Join('\n', duplicates));
    }

    /// <summary>
    /// The player chats, invites a friend and opens many pages before signing out. Data that this test finds afterwards
    /// belong in a <see cref="PerPlayer{T}"/>.
    /// </summary>
    [Fact, Trait("Needs", "server")]
    public void Signing_out_leaves_no_data_for_the_next_player() => TestDevice.Play(async device =>
    {
        const string message = "Miaumiau";
        var (_, friend) = await device.AddFriend();
        string accountId = UserManager.Instance.ObjectId;
        device.Show(new MainMenu());
        var home = device.Screen.App.Scenes.All[^1];
        foreach (string table in (string[])["friends", "chat", "profile", "rankings", "pass", "history", "mail"])
        {
            Panel.GetOrCreate(home, table)!.Open();
            device.Screen.Run(.5f, .05f);
            Panel.CloseAll(home);
        }
        MenuManager.Instance!.PlayGame((int)MatchModeType.Matching);
        await device.Until(() => device.IsShown("chatInputField"));
        MenuManager.Instance.SendChat(message);
        GameLobby.Instance.ShowToast(message);
        GameLobby.Instance.Team.Invite(TapFriendsAPI.Instance.GetFriendInfo(friend.Id)!);
        await device.Until(static () => MenuManager.Instance.RoomTalk.Count > 0);
        Assert.NotEmpty(MemorySearch.Find(GameInstance.Current, accountId));
        Assert.NotEmpty(MemorySearch.Find(GameInstance.Current, message));

        await LoginManager.Instance!.Logout(device.Screen.App);
        device.Screen.Run(1, .05f);
        string[] leftovers = [.. MemorySearch.Find(GameInstance.Current, accountId, message, friend.Id)];
        Assert.True(leftovers.Length == 0, string.Join('\n', leftovers));
    });

    /// <summary>
    /// Returns whether a type is mutable: a collection, or a class of the client with a field that isn't read-only.
    /// Fields that the compiler creates for constructor parameters don't count.
    /// </summary>
    static bool IsMutable(Type type) => type.GetMethod("Clear", []) != null
        || type.Assembly == typeof(MenuManager).Assembly && type.IsClass
        && type.GetFields(BindingFlags.Instance | BindingFlags.Public | BindingFlags.NonPublic)
            .Any(static field => !field.IsInitOnly && !field.Name.EndsWith(">P"));
}

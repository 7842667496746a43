namespace Velmora.Rules;

// Roles that operators give to players, as lists of account IDs.

/// <summary>Players who moderate the chat.</summary>
public sealed class ChatModerators : IRow
{
    public static string Class => "ChatManageForm";

    public List<string> administrators = [];
}

/// <summary>
/// Testers, who can start a match without waiting for others, and streamers ("anchors"), whose matches players of any
/// experience can join.
/// </summary>
public sealed class Testers : IRow
{
    public static string Class => "TestUserForm";

    public List<string> testUsers = [], anchors = [];
}

namespace Velmora.Rules;

// Players whom operators have put into a list, by their ids.

/// <summary>Who keeps order in the chat.</summary>
public sealed class Helpers : IRow
{
    public static string Class => "ChatManageForm";

    public List<string> administrators = [];
}

/// <summary>Who starts a match without waiting for others, and whom searches keep apart.</summary>
public sealed class Testers : IRow
{
    public static string Class => "TestUserForm";

    public List<string> testUsers = [], anchors = [];
}

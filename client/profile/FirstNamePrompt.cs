namespace Velmora.Client.Profile;

/// <summary>
/// Asks players who have a generated name to choose a name of their own. The question appears on the home screen, only
/// once, and players may keep the generated name.
/// </summary>
sealed class FirstNamePrompt(Action onChanged) : Component
{
    const string AskedKey = "name-asked-";

    static readonly PerGame<bool> isOffered = new();

    /// <summary>Whether players are asked. Scripts turn this off, because the question would interrupt them.</summary>
    public static bool IsOffered { get => isOffered.Value; set => isOffered.Value = value; }

    static UserManager Player => UserManager.Instance;

    protected override void OnUpdate(float time)
    {
        if (!IsOffered || !LoginManager.PlayerLoaded.IsCompletedSuccessfully || !LoginManager.PlayerLoaded.Result
            || !NoviceGuidanceView.AllowsPopUps) return;
        if (MenuManager.Instance is not { IsAtHome: true } || RunningMatches.Current != null || Panel.IsAnyOpen(Scene))
            return;
        IsOffered = false;
        string preferenceKey = AskedKey + Player.ObjectId;
        // The server gives this name to new players.
        if (App.Preferences.Has(preferenceKey) || Player.UserName != "cat" + Player.ShortId) return;
        App.Preferences.SetText(preferenceKey, Player.UserName);
        NickName.Open(Scene, onChanged, isFirst: true);
    }
}

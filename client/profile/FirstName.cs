namespace Velmora.Client.Profile;

/// <summary>Whoever has only the name that the server made up is asked once for one of his own, at home, and may keep it.</summary>
sealed class FirstName(Action changed) : Component
{
    const string Asked = "name-asked-";

    static readonly PerGame<bool> own = new();

    /// <summary>Scripted runs do what their script says.</summary>
    public static bool IsOffered { get => own.Value; set => own.Value = value; }

    static UserManager Player => UserManager.Instance;

    protected override void OnUpdate(float time)
    {
        if (!IsOffered || !LoginManager.Record.IsCompletedSuccessfully || !LoginManager.Record.Result || !NoviceGuidanceView.LeavesHimAlone) return;
        if (MenuManager.Instance is not { IsAtHome: true } || RunningMatches.Current != null || Panel.IsAnyOpen(Scene)) return;
        IsOffered = false;
        string asked = Asked + Player.ObjectId;
        if (App.Preferences.Has(asked) || Player.UserName != "cat" + Player.ShortId) return;                  // so the server calls newcomers
        App.Preferences.SetText(asked, Player.UserName);
        NickName.Ask(Scene, changed, isFirst: true);
    }
}

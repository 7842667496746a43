/*
 * Builds the start screen from the "menu" and "start" layouts, and passes the chosen hero to the
 * play action. OnCreate sets up the three cats, the hero list and the buttons, then restores the
 * last choice. Later changes also go through Choose, which updates the index, the saved
 * preference, the puppets, the name and the list together. Fill only reads that index when it
 * draws a row.
 */
using Velmora.Client.Phrases;
using Velmora.Client.Settings;
using Velmora.Screen.Puppets;
using Velmora.Sim;

namespace Velmora.Client.Lobby;

/// <summary>The stage in the garden: choose a cat, press the golden button.</summary>
sealed class StartScene(Action<App, HeroInfo> play) : Scene
{
    // What this screen has of the menu's table; the rest waits for its features.
    static readonly string[] kept = ["scene", "heroes", "play", "settings"];

    /// <summary>
    /// Three names for two places: when the chosen hero is one of them, two others still remain.
    /// </summary>
    static readonly string[] mates = ["xiaopang", "dianmao", "shengnv"];

    readonly HeroInfo[] heroes = GameData.Heroes;
    readonly List<Figure> beside = [];
    Figure cat = null!;
    Widget name = null!;
    Rows list = null!;
    SettingView settings = null!;
    int chosen;

    protected override void OnCreate()
    {
        var menu = Root.Add(App.Screens.Build("menu"));
        // The array completes the query before the first widget is destroyed, so the loop doesn't
        // walk through a list that it changes.
        foreach (var widget in menu.Kids.Where(k => !kept.Contains(k.Name)).ToArray()) widget.Destroy();
        var cats = menu.Find("heroes").Kids.Cast<Widget>().ToArray();
        // The first two cats stand beside the third, which shows the chosen hero. This look is
        // provisional until Choose runs below.
        foreach (var mate in cats[..2]) beside.Add(Figure.InPlaceOf(mate, Look(mates[0])));
        cat = Figure.InPlaceOf(cats[2], Look(heroes[chosen].Folder));

        var picker = menu.Add(App.Screens.Build("start"));
        name = picker.Find<Widget>("heroName");
        list = picker.Find<Rows>("heroList");
        list.Count = heroes.Length;
        list.Bind = Fill;
        list.OnTap(index => { GUISoundManager.Instance?.PlayHeroChoseClick(); Choose(index); });
        // Choose uses the cat, the name and the list, so it must come after they are set. The
        // click sound belongs to the tap handler, so restoring a choice is silent.
        Choose(App.Preferences.GetInt("last-hero"));

        picker.Find<Widget>("phrases").Clicked += Panel.Of<CustomView>(this).SetActive;
        var button = menu.Find<Widget>("play");
        button.Attach(new ButtonEffect { scaleFactor = .96f });
        button.Clicked += () =>
        {
            GUISoundManager.Instance?.PlayEnterMatchingStageSound();
            play(App, heroes[chosen]);
        };
        Root.Attach(new GUISoundManager());
        Root.Attach(new LoopPlaybackClip());
        settings = Root.Attach(new SettingView("settings", menu.Find<Widget>("settings")));
        foreach (string later in (string[])["language", "layoutBtn"]) Root.Find(later).Visible = false;
        Root.Attach(new FirstLesson());
        Root.Attach(new GUIFeedbacksManager { Home = menu });
    }

    protected override void OnStart() => settings.Init();

    void Fill(Node row, int index)
    {
        row.Find<Widget>("avatar").Look = "avatar/" + heroes[index].Folder;
        row.Find("chosen").Visible = index == chosen;
    }

    /// <summary>
    /// The index is clamped because a saved one may not fit the current heroes: with 12 heroes, 15
    /// becomes 11. There must be at least one hero.
    /// </summary>
    void Choose(int index)
    {
        chosen = Math.Clamp(index, 0, heroes.Length - 1);
        App.Preferences.SetInt("last-hero", chosen);
        cat.Player.Look = Look(heroes[chosen].Folder);
        // If "dianmao" is chosen, "xiaopang" and "shengnv" stand beside it. If none of the three
        // is chosen, the first two do.
        var others = mates.Where(m => m != heroes[chosen].Folder).ToArray();
        for (int i = 0; i < beside.Count; i++) beside[i].Player.Look = Look(others[i]);
        cat.Player.Play("show", loops: false);
        // Removing the handler first keeps a single subscription, however often the player
        // chooses.
        cat.Player.Ended -= Rest;
        cat.Player.Ended += Rest;
        name.Text = MenuManager.Localization(heroes[chosen].HeroName);
        list.Refresh();
    }

    Puppet Look(string hero) => App.Looks.Get("puppets/" + hero);

    void Rest() => cat.Player.Play("idle");
}

/*
 * Runs in two steps from OnUpdate. As soon as a verified frame has at least the status Prepare, it
 * collects the heroes of players and bots, prepares their names, portraits and sounds directly,
 * and starts a task that reads pictures and lists the drawings with their scales. A later update
 * that finds this task completed passes the listed drawings to the prerenderer, which stays on the
 * updating thread. The fields readTask and isDone hold the progress, so each step runs once per
 * component. Warming up the rules and compiling run in tasks of their own, and no step waits for
 * them.
 */
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// Prepares all drawings and sounds of the heroes while the players wait for the match to
/// begin. Loading them at first use would make the fight stutter.
/// </summary>
public sealed class MatchPreloader : Component
{
    /// <summary>Effects that any match shows, such as states and kills.</summary>
    static readonly (string Look, float Scale)[] commonLooks =
    [
        ("fx/tower_shot", .5f), ("fx/tower_shot!", .5f), ("fx/match_shot", .5f), ("fx/match_shot!", .5f),
        ("fx/base_shot", .5f), ("fx/base_shot!", .5f), ("fx/armed", .3f),
        ("fx/hit_physical", .3f), ("fx/hit_magic", .3f), ("fx/hit_heavy", .3f),
        ("fx/lob_shadow", .17f), ("fx/lob_shadow", .3f), ("fx/frozen", .3f),
        ("fx/gold_burst", .3f), ("fx/death_puff", .3f), ("fx/rubble", AnimationSystem.DustScale),
        ("fx/respawn", .3f), ("fx/level_up", .3f), ("fx/recall", .3f), ("fx/heal", .3f),
        ("fx/slow", .3f), ("fx/speed", .3f), ("fx/stun", .3f), ("fx/root", .3f),
        ("fx/knock_up", .3f), ("fx/silence", .3f),
    ];

    /// <param name="IsLocal">whether the controls show this hero's skills</param>
    readonly record struct MatchHero(string Look, bool IsOpponent, string Name, bool IsLocal);

    /// <summary>
    /// Static, so a preloader created for a later match gets the same task instead of compiling
    /// again.
    /// </summary>
    static readonly Lazy<Task> compileTask = new(static () => Task.Run(CompileMatch));

    /// <summary>
    /// Null until the first step has run, so it also keeps that step from being repeated.
    /// </summary>
    Task<List<(string Look, float Scale)>>? readTask;
    bool isDone;

    World World => (World)Node;

    protected override void OnUpdate(float time)
    {
        if (isDone || MatchSimulation.Verified is not { } frame) return;
        if (readTask == null)
        {
            // Leaves readTask null, so the next update tries again.
            if (frame.Global.Status < GamePlayStatus.Prepare) return;
            var heroes = FindHeroes(frame);
            // These are fetched before the task starts, so that its lambda captures neither the
            // frame nor reads the properties of App on another thread.
            var assets = frame.Assets;
            var looks = App.PuppetFiles;
            var art = App.Art;
            PrepareNames(heroes);
            App.Prerenderer.PrepareLook(Scene.Root.Find<Widget>("danger"), "danger");
            PrepareSounds(heroes);
            PreparePortraits(heroes);
            readTask = Task.Run(() =>
            {
                // Must be finished before Ground.Prepare, which is why that call waits for the
                // completed task.
                World.Ground!.Read();
                foreach (var equipment in GameData.ShopEquipment) art.ReadPicture("items/" + equipment.Index);
                return FindLooks(heroes, assets, looks);
            });
            MatchSimulation.Session!.Events.Compile();
            var setup = MatchSimulation.Session.Setup;
            Task.Run(() => RulesWarmup.Run(setup));
            _ = compileTask.Value;                      // starts it, once per program
        }
        else if (readTask.IsCompleted)
        {
            // Set before the result is used: a failed task counts as completed too, and its Result
            // throws. This way the exception comes once and not at each update.
            isDone = true;
            World.Ground!.Prepare(App.Prerenderer);
            // Distinct compares name and scale together. Two skills with the same effect and size
            // cost one drawing, but "fx/lob_shadow" stays in twice, at .17 and .3.
            foreach (var (look, scale) in readTask.Result.Distinct())
                App.Prerenderer.PrepareLook(App.PuppetFiles.Get(look), scale * World.DefaultUnit / World.PixelsPerUnit);
        }
    }

    /// <summary>
    /// Compiles the code that draws and controls a match. If it were compiled at its first use, the fight would
    /// stutter.
    /// </summary>
    static void CompileMatch()
    {
        foreach (var type in typeof(MatchPreloader).Assembly.GetTypes())
        {
            if (type.Namespace != typeof(MatchPreloader).Namespace) continue;
            // Open generic types have no code to compile until their type arguments are known, so
            // CompileGenerics deals with generics below. The methods of delegates come from the
            // runtime.
            if (!type.ContainsGenericParameters && !type.IsSubclassOf(typeof(Delegate))) RulesWarmup.Compile(type);
        }
        RulesWarmup.CompileGenerics(typeof(MatchPreloader).Assembly);
    }

    /// <summary>
    /// Returns one entry per player or bot, even if two play the same hero, because name and team
    /// differ. The callers remove duplicates where they matter.
    /// </summary>
    static List<MatchHero> FindHeroes(Frame frame)
    {
        var heroes = new List<MatchHero>();
        int ownSlot = MatchSimulation.Session!.LocalSlots.FirstOrDefault();       // spectators first follow player 0
        // A slot without player data counts as team 0. This choice decides which heroes are
        // opponents, and so which drawings get the "!" variant.
        int ownTeam = frame.GetPlayerData(ownSlot)?.TeamID ?? 0;
        void Add(long prototype, int team, string name, bool isLocal = false)
        {
            // A hero without a drawing is left out, and with it its name, portrait and sounds.
            if (HeroLooks.FindDrawing(prototype) is { } look) heroes.Add(new(look, team != ownTeam, name, isLocal));
        }

        for (int slot = 0; slot < frame.PlayerCount; slot++)
            if (frame.GetPlayerData(slot) is { } player)
                Add(player.HeroPrototype.Id, player.TeamID, player.Nickname ?? "", slot == ownSlot);
        for (int team = 0; team < Globals.Teams; team++)
            foreach (ref var bot in frame.Open(frame.Global.Bots(team)))
                Add(bot.HeroPrototype.Id, team, bot.Nickname.ToString());
        return heroes;
    }

    void PrepareNames(List<MatchHero> heroes)
    {
        // All labels go in as one string, like the digits below, which cover any level without
        // listing the numbers.
        string states = string.Concat(Enum.GetNames<PlayerState>().Append("Recall").Select(MenuManager.Localization));
        foreach (string part in (string[])["mateBar", "foeBar", "ownBar"])
        {
            // The bar is built here to get at the styles of its labels, since a text is prepared
            // for a certain style.
            var bar = App.Screens.BuildPart("hud", part);
            var style = bar.Find<Widget>("State").Style;
            foreach (var hero in heroes) App.Prerenderer.PrepareText(hero.Name, style);
            App.Prerenderer.PrepareText(states, bar.Find<Widget>("what").Style);
            App.Prerenderer.PrepareText("0123456789", bar.Find<Widget>("Level").Style);
            if (bar.FindOrNull("taken") is Widget damageLabel)
                App.Prerenderer.PrepareText("-0123456789", damageLabel.Style);
        }
    }

    void PreparePortraits(List<MatchHero> heroes)
    {
        // If no hero is local, Find returns a default MatchHero whose Look is null in spite of its
        // type; hence the fallback to an empty string.
        string ownHero = HeroLooks.RemoveSkinSuffix(heroes.Find(static hero => hero.IsLocal).Look ?? "");
        for (int i = 0; i < 3; i++)
        {
            var image = Scene.Root.Find("UiSkill" + i).Find<Widget>("image");
            // Widgets count from 0 and pictures from 1: "UiSkill0" gets the picture that ends in
            // "_1".
            App.Prerenderer.PrepareLook(image, $"skill/{ownHero}_{i + 1}");
        }
        // All portraits of a team have the same size, so one of them is enough.
        foreach (var hero in heroes)
        {
            var icon = Scene.Root.Find(hero.IsOpponent ? "miniHero3" : "miniHero0").Find<Widget>("heroIcon");
            // Keeps the skin suffix, unlike the skill pictures and sounds, which all skins of a
            // hero share.
            App.Prerenderer.PrepareLook(icon, "face/" + hero.Look);
        }
    }

    void PrepareSounds(List<MatchHero> heroes)
    {
        string[] heroSounds = ["attack", "skill_1", "skill_2", "skill_3", "press", "death", "kill", "idle"];
        string[] commonSounds =
        [
            "hits/PhysicalLight", "hits/PhysicalHeavy", "hits/Magic", "hits/Heal", "hits/Stun",
            "match/MinionDeath", "match/HeroDeath", "match/TowerShot", "match/Coins", "match/CoinsMany", "match/LvlUp",
        ];
        // The suffix is removed before Distinct, so two skins of a hero give one folder. Three
        // different heroes make 3 × 8 + 11 = 35 sounds.
        var folders = heroes.Select(static hero => HeroLooks.RemoveSkinSuffix(hero.Look)).Distinct();
        App.Sound.Prepare([.. folders.SelectMany(hero => heroSounds.Select(sound => $"heroes/{hero}/{sound}")),
            .. commonSounds]);
    }

    /// <summary>
    /// Runs inside the read task. The order of the list is the order in which OnUpdate requests the
    /// drawings, so what players see first must be added first.
    /// </summary>
    static List<(string, float)> FindLooks(List<MatchHero> heroes, Assets assets, PuppetFiles puppetFiles)
    {
        var drawings = new List<(string, float)>();
        foreach (var hero in heroes)
        {
            string drawing = "puppets/" + hero.Look;
            drawings.Add((drawing, EntityView.HeroScale));
            string secondForm = drawing + AnimationSystem.SecondFormSuffix;
            if (puppetFiles.Exists(secondForm)) drawings.Add((secondForm, AnimationSystem.SecondFormScale));
        }
        // Buildings and minions come before all effects, because players see them first.
        foreach (var prototype in assets.All<EntityPrototype>())
            if (PooledEntityViewUpdater.FindMapDrawing(prototype, puppetFiles) is { } mapDrawing)
            {
                drawings.Add(mapDrawing);
                // Either team may own such a unit, so both variants are listed.
                drawings.Add(mapDrawing with { Look = mapDrawing.Look + "!" });
            }
        drawings.AddRange(commonLooks);
        foreach (var prototype in assets.All<EntityPrototype>())
        {
            string drawing = prototype.GetNote("Look");
            string look = "fx/" + drawing;
            if (drawing == "" || !puppetFiles.Exists(look)) continue;
            // Predicted from the drawing without a skin; Add uses the same sizes for the skin's
            // variant.
            var sizes = EffectSizes.Predict(puppetFiles.Get(look), prototype);
            void Add(string name) => drawings.AddRange(sizes.Select(size => (name, size)));

            // The effects of all equipment are needed, because every player may buy any of it.
            if (prototype.Name.StartsWith("equipment/", StringComparison.Ordinal))
            {
                Add(look);
                Add(look + "!");
            }
            foreach (var hero in heroes)
            {
                // The closing slash keeps a hero from matching the folder of another whose name
                // merely begins with the same letters.
                string folder = $"heroes/{HeroLooks.RemoveSkinSuffix(hero.Look)}/";
                if (!prototype.Name.StartsWith(folder, StringComparison.Ordinal)) continue;
                string skinLook = look + HeroLooks.GetSkinSuffix(hero.Look);
                // Whether a skin has its own effect is checked without the "!", which is added
                // afterwards for opponents.
                string heroLook = puppetFiles.Exists(skinLook) ? skinLook : look;
                Add(hero.IsOpponent ? heroLook + "!" : heroLook);
            }
        }
        foreach (string line in ChainItem.Lines)
            drawings.AddRange(EffectSizes.Line.Select(size => ("fx/" + line, size)));
        // Adds the effects that the components of these drawings show.
        for (int i = 0; i < drawings.Count; i++)
            foreach (var component in LookComponent.CreateFor(puppetFiles.Get(drawings[i].Item1)))
            {
                if (component.ExtraDrawing is not { } effectName) continue;
                var effect = ("fx/" + effectName, .5f);
                // The list grows while the loop runs, which a foreach would not allow. Added
                // effects are visited in turn, so their own extra effects are found too. The check
                // for duplicates lets the loop end even if two effects name each other.
                if (!drawings.Contains(effect)) drawings.Add(effect);
            }
        return drawings;
    }
}

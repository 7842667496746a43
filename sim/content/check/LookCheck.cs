/*
 * Starts from the data that names a picture, clip or sound and checks that the file is there.
 * Looks of prototypes are searched in several folders, and those found in an effect folder are
 * also checked for their clips, moving parts and components. Heroes, equipment, heirlooms and
 * common sounds follow fixed file names instead. Missing files are reported through RequireFile or
 * ReportError, so the search goes on after an error.
 */
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks that all looks with their clips, all icons and all sounds exist.</summary>
sealed class LookCheck(DataFolder data, PrototypeReader prototypes, Content content)
{
    /// <summary>
    /// Each of these may come from the hero's own look.json or from the common rig.
    /// </summary>
    static readonly string[] RequiredClips = ["idle", "walk", "attack", "skill_1", "skill_2", "skill_3", "airborne",
        "death"];
    static readonly string[] EffectClips = ["in", "loop", "out"];
    /// <summary>
    /// The fields of a component that name another effect to show.
    /// </summary>
    static readonly string[] LookFields = ["trailPrototype", "effect"];
    static readonly string[] RequiredSounds = ["attack", "skill_1", "skill_2", "skill_3", "death", "press", "kill",
        "idle"];

    /// <summary>
    /// The common folder and one for each hero. They end with a slash because the name of the look
    /// is appended directly.
    /// </summary>
    readonly string[] effectFolders = ["art/fx/", .. content.Heroes.Select(hero => $"heroes/{hero.Folder}/fx/")];

    public void Run()
    {
        // Many prototypes can share a look. Grouping checks each look once, and the first
        // prototype of the group gives the place for an error.
        var prototypesByLook = data.Assets.All<EntityPrototype>()
            .Where(prototype => prototype.GetNote("Look").Length > 0).GroupBy(prototype => prototype.GetNote("Look"));
        foreach (var lookGroup in prototypesByLook) CheckLook(lookGroup.Key, lookGroup.First());
        var commonClips = ReadClipNames("art/puppets/rig.json");
        foreach (var hero in content.Heroes) Check(hero, data.Read($"heroes/{hero.Folder}/hero.json"), commonClips);
        foreach (var (index, node) in data.Read("equipment/commodities.json").Fields)
            data.RequireFile(node, $"art/items/{index}.svg");
        foreach (var (id, node) in data.Read("equipment/heirlooms.json").Fields)
            data.RequireFile(node, $"art/items/h_{id}.svg");
        foreach (var sound in Enum.GetNames<CommonSfxType>())
            data.RequireFile(data.Read("shared/prototypes.json"), $"sounds/match/{sound}.ogg");
    }

    void Check(HeroInfo hero, DataNode node, HashSet<string> commonClips)
    {
        string folder = $"heroes/{hero.Folder}/";
        string clips = folder + "look.json";
        data.RequireFile(node, folder + "look.svg");
        // Files count from 1 while the list counts from 0: the first skin needs look_1.svg. The
        // plain look.svg belongs to the hero without a skin.
        for (int i = 0; i < hero.Skins.Length; i++)
            data.RequireFile(node["Skins"]!.Items[i], $"{folder}look_{i + 1}.svg");
        foreach (string icon in new[] { "1", "2", "3", "p" })
            data.RequireFile(node["Skills"] ?? node, $"{folder}icon_{icon}.svg");
        foreach (string sound in RequiredSounds) data.RequireFile(node, $"{folder}{sound}.ogg");
        // A missing file has been reported by then, and the rest would have to read it.
        if (!data.RequireFile(node, clips)) return;
        var heroClips = ReadClipNames(clips);
        foreach (string clip in RequiredClips)
            if (!heroClips.Contains(clip) && !commonClips.Contains(clip))
                data.ReportError(data.Read(clips),
                    $"there is no clip {clip}, neither here nor in art/puppets/rig.json");
    }

    void CheckLook(string look, EntityPrototype prototype)
    {
        // Picture and clips must lie in the same folder. An .svg in one folder and its .json in
        // another don't make a look.
        string[] matchingFolders = [.. new[] { "art/puppets/", "art/battle/" }.Concat(effectFolders)
            .Where(folder => data.Has(folder + look + ".svg") && data.Has(folder + look + ".json"))];
        if (matchingFolders.Length == 0)
            data.ReportError(prototypes.FindSource(prototype, "Look"),
                $"there is no look {look}.svg with its clips in {look}.json, "
                    + "neither among the hero's own fx nor in art/fx");
        else if (matchingFolders.Length > 1)
            data.ReportError(data.Read(matchingFolders[1] + look + ".json"),
                $"data/{matchingFolders[0]}{look}.json has the same name, but the name of a look must be unique");
        else if (effectFolders.Contains(matchingFolders[0])) CheckEffect(matchingFolders[0] + look);
    }

    /// <summary>
    /// Checks that an effect has clips to appear, stay and disappear, and that its clips only move parts of its own
    /// picture.
    /// </summary>
    void CheckEffect(string look)
    {
        var file = data.Read(look + ".json");
        // The picture is searched as plain text, so an id is found just in the form id="name" with
        // double quotes.
        string picture = File.ReadAllText(Path.Combine(data.Root, look + ".svg"));
        foreach (string clip in EffectClips)
            if (file.Find("clips", clip) == null)
                data.ReportError(file["clips"] ?? file, $"an effect needs a clip {clip}");
        // Clips that a component plays are allowed besides the three of each effect.
        // CheckComponents must run first, or they would be reported as never played.
        string[] clips = [.. EffectClips, .. CheckComponents(file)];
        foreach (var (clip, node) in file["clips"]?.Fields ?? [])
        {
            if (!clips.Contains(clip))
                data.ReportError(node,
                    $"clip {clip} is never played; the clips of an effect are {string.Join(", ", clips)}");
            // "root" is accepted without an element of that id in the picture.
            foreach (var (part, track) in node["tracks"]?.Fields ?? [])
                if (part != "root" && !picture.Contains($"id=\"{part}\""))
                    data.ReportError(track, $"clip {clip} moves {part}, which {look}.svg doesn't have");
        }
    }

    /// <summary>Checks the looks and clips that a look's components show. Returns these clips.</summary>
    List<string> CheckComponents(DataNode file)
    {
        List<string> clips = [];
        foreach (var (component, fields) in file["components"]?.Fields ?? [])
        {
            foreach (string field in LookFields)
                if (fields[field] is { } look && !effectFolders.Any(folder => data.Has($"{folder}{look.Text}.json")))
                    data.ReportError(look, $"there is no effect {look.Text} for {component} to show");
            // A component can name one clip in animName, several in animNames, or both, so they
            // are merged into one list.
            List<DataNode> playedClips = [.. fields["animNames"]?.Items ?? []];
            if (fields["animName"] is { } node) playedClips.Insert(0, node);
            foreach (var clip in playedClips)
                if (file.Find("clips", clip.Text) == null)
                    data.ReportError(clip, $"there is no clip {clip.Text} for {component} to play");
            // Clips that don't exist are added too. They have just been reported, and the caller
            // compares the list with existing clips.
            clips.AddRange(playedClips.Select(clip => clip.Text));
        }
        return clips;
    }

    /// <summary>
    /// A file without "clips" gives an empty set, so that the required clips are reported as
    /// missing instead of an exception.
    /// </summary>
    HashSet<string> ReadClipNames(string path) => [.. data.Read(path)["clips"]?.Fields.Select(f => f.Name) ?? []];
}

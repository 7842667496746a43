using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>Whether everything that is shown and heard is there: looks with their clips, icons, sounds.</summary>
sealed class LookCheck(DataFolder data, PrototypeReader prototypes, Content content)
{
    const string Effects = "art/fx/";
    static readonly string[] LookFolders = [Effects, "art/puppets/", "art/battle/"];
    static readonly string[] Clips = ["idle", "walk", "attack", "skill_1", "skill_2", "skill_3", "airborne", "death"];
    static readonly string[] EffectClips = ["in", "loop", "out"];
    static readonly string[] Sounds = ["attack", "skill_1", "skill_2", "skill_3", "death", "press", "kill", "idle"];

    public void Run()
    {
        foreach (var prototype in data.Assets.All<EntityPrototype>())
            if (prototype.Note("Look") is { Length: > 0 } look && !LookFolders.Any(folder => data.Has(folder + look + ".svg") && data.Has(folder + look + ".json")))
                data.Complain(prototypes.Where(prototype, "Look"), $"there is no look {look}.svg with its clips in {look}.json; looks lie in {string.Join(", ", LookFolders)}");
        foreach (string look in data.Assets.All<EntityPrototype>().Select(p => p.Note("Look")).Distinct())
            if (data.Has(Effects + look + ".json")) CheckEffect(look);
        var common = ClipsOf("art/puppets/rig.json");
        foreach (var hero in content.Heroes) Check(hero, data.Read($"heroes/{hero.Folder}/hero.json"), common);
        foreach (var (index, at) in data.Read("equipment/commodities.json").Fields) Need(at, $"art/items/{index}.svg");
        foreach (var (id, at) in data.Read("equipment/heirlooms.json").Fields) Need(at, $"art/items/h_{id}.svg");
        foreach (var sound in Enum.GetNames<CommonSfxType>()) Need(data.Read("shared/prototypes.json"), $"sounds/match/{sound}.ogg");
    }

    void Check(HeroInfo hero, DataNode at, HashSet<string> common)
    {
        Need(at, $"art/puppets/{hero.Folder}.svg");
        for (int i = 0; i < hero.Skins.Length; i++) Need(at["Skins"]!.Items[i], $"art/puppets/{hero.Folder}_{i + 1}.svg");
        foreach (string icon in new[] { "1", "2", "3", "p" }) Need(at["Skills"] ?? at, $"art/icons/{hero.Folder}_{icon}.svg");
        foreach (string sound in Sounds) Need(at, $"sounds/heroes/{hero.Folder}/{sound}.ogg");
        string puppet = $"art/puppets/{hero.Folder}.json";
        if (!Need(at, puppet)) return;
        var own = ClipsOf(puppet);
        foreach (string clip in Clips)
            if (!own.Contains(clip) && !common.Contains(clip)) data.Complain(data.Read(puppet), $"there is no clip {clip}, neither here nor in art/puppets/rig.json");
    }

    /// <summary>An effect comes, stays and goes, and its clips move parts of its own picture.</summary>
    void CheckEffect(string look)
    {
        var file = data.Read(Effects + look + ".json");
        string picture = File.ReadAllText(Path.Combine(data.Root, Effects + look + ".svg"));
        foreach (string clip in EffectClips)
            if (file.Find("clips", clip) == null) data.Complain(file["clips"] ?? file, $"an effect needs a clip {clip}");
        foreach (var (clip, at) in file["clips"]?.Fields ?? [])
        {
            if (!EffectClips.Contains(clip)) data.Complain(at, $"nobody plays a clip {clip}; the clips of an effect are {string.Join(", ", EffectClips)}");
            foreach (var (part, track) in at["tracks"]?.Fields ?? [])
                if (part != "root" && !picture.Contains($"id=\"{part}\"")) data.Complain(track, $"clip {clip} moves {part}, which {look}.svg doesn't have");
        }
    }

    HashSet<string> ClipsOf(string path) => [.. data.Read(path)["clips"]?.Fields.Select(f => f.Name) ?? []];

    bool Need(DataNode at, string path)
    {
        if (!data.Has(path)) data.Complain(at, $"data/{path} is missing; make it");
        return data.Has(path);
    }
}

/*
 * Goes through the emoticons of all packs with one shared set of indices, so an index must be
 * unique across packs and not just within its own.
 */
namespace Velmora.Sim;

/// <summary>Checks that emoticons have unique indices, and icons with an existing look and clip.</summary>
sealed class EmoticonCheck(DataFolder data)
{
    const string ClipsFile = "art/puppets/rig.json";

    public void Run()
    {
        var indices = new HashSet<string>();
        var emoticons = data.Read("emoticons.json").Items.SelectMany(static pack => pack["emoticons"]?.Items ?? []);
        foreach (var emoticon in emoticons)
        {
            if (!indices.Add(emoticon["index"]?.Text ?? ""))
                data.ReportError(emoticon, "another emoticon has this index; use the next free one");
            string[] icon = (emoticon["icon"]?.Text ?? "").Split('/', ':');
            // "cat/fox:wave:3" splits into cat, fox, wave and 3. The last part must be there, but
            // its value isn't checked. A missing icon yields a single part and fails the pattern.
            if (icon is not ["cat", var cat, var clip, _] || !data.Has($"art/puppets/{cat}.svg")
                || data.Read(ClipsFile).Find("clips", clip) == null)
                data.ReportError(emoticon["icon"] ?? emoticon,
                    $"the icon must be cat/LOOK:CLIP:FRAME, with a look from art/puppets and a clip from {ClipsFile}");
        }
    }
}

namespace Velmora.Sim;

/// <summary>Whether emoticons have numbers of their own, and cats who play their clips.</summary>
sealed class EmoticonCheck(DataFolder data)
{
    const string Clips = "art/puppets/rig.json";

    public void Run()
    {
        var taken = new HashSet<string>();
        foreach (var emoticon in data.Read("emoticons.json").Items.SelectMany(static pack => pack["emoticons"]?.Items ?? []))
        {
            if (!taken.Add(emoticon["index"]?.Text ?? "")) data.Complain(emoticon, "another one has this index; count on");
            string[] icon = (emoticon["icon"]?.Text ?? "").Split('/', ':');
            if (icon is not ["cat", var cat, var clip, _] || !data.Has($"art/puppets/{cat}.svg") || data.Read(Clips).Find("clips", clip) == null)
                data.Complain(emoticon["icon"] ?? emoticon, $"the icon is cat/LOOK:CLIP:FRAME with a look of art/puppets and a clip of {Clips}");
        }
    }
}

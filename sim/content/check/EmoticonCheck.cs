namespace Velmora.Sim;

/// <summary>Whether the feelings that players can show have numbers of their own and cats that know them.</summary>
sealed class EmoticonCheck(DataFolder data)
{
    const string Clips = "art/puppets/rig.json";

    public void Run()
    {
        var taken = new HashSet<string>();
        foreach (var pack in data.Read("emoticons.json").Items)
        {
            string cat = pack["cat"]?.Text ?? "";
            data.Need(pack["cat"] ?? pack, $"art/puppets/{cat}.svg");
            foreach (var emoticon in pack["emoticons"]?.Items ?? [])
            {
                if (!taken.Add(emoticon["index"]?.Text ?? "")) data.Complain(emoticon, "another one has this index; count on");
                string[] icon = (emoticon["icon"]?.Text ?? "").Split(':');
                if (icon.Length < 2 || icon[0] != "cat/" + cat || data.Read(Clips).Find("clips", icon[1]) == null)
                    data.Complain(emoticon["icon"] ?? emoticon, $"the icon is cat/{cat}:CLIP:FRAME with a clip of {Clips}");
            }
        }
    }
}

/*
 * Turns the positions, sizes and opacities of a match's movable controls into one text and back.
 * The constructor finds the nodes once, and their order then decides which value in a LayoutRecord
 * belongs to which control. CustomLayout saves what Write returns, and passes what Read returns to
 * Apply.
 */
namespace Velmora.Client.Match;

/// <summary>All controls that players can move, in the order in which a record stores them.</summary>
sealed class LayoutControls
{
    readonly LayoutElement[] elements;
    readonly Node[] fadingNodes;

    public LayoutControls(Node canvas)
    {
        elements = [.. Find(canvas)];
        // Controls without a group are skipped, so opacities have their own numbering: Skill0 is
        // element 6, but its group UiSkill0 has opacity 3.
        fadingNodes = [.. elements.Select(e => e.Group).OfType<Node>()];
        // Must precede any use of Place, because moving a pivot changes the position that stands
        // for the same spot.
        foreach (var element in elements) element.Center();
    }

    public IReadOnlyList<LayoutElement> Elements => elements;

    static IEnumerable<LayoutElement> Find(Node canvas)
    {
        Node? FindNode(string? id) => id == null ? null : canvas.Find(id);
        LayoutElement Create(string control, int ring, string? twin = null, string? aimer = null, string? group = null)
        {
            Node[] twins = twin == null ? [] : [canvas.Find(twin)];
            return new(canvas.Find<Widget>(control), twins, FindNode(aimer), FindNode(group), ring);
        }

        // Reordering these entries would give saved positions to the wrong controls. An added one
        // makes Read return null for texts saved before, as it finds an opacity where it expects a
        // vector.
        for (int i = 0; i < 3; i++)
            yield return Create("Atk" + i, i == 0 ? 200 : 100, twin: "UiAtk" + i, group: "Atk" + i);
        for (int i = 0; i < 3; i++) yield return Create("LevelUpSkill" + i, 90, twin: "UiLevelUpSkill" + i);
        for (int i = 0; i < 3; i++)
            yield return Create("Skill" + i, 170, twin: "UiSkill" + i, aimer: "skillAimer" + i, group: "UiSkill" + i);
        for (int i = 0; i < 3; i++)
            yield return Create("Optional" + i, 120, aimer: "optionalAimer" + i, group: "Optional" + i);
        for (int i = 0; i < 3; i++) yield return Create("Portrait" + i, 120);
        yield return Create("dpadInner", 400, twin: "stickAimer");
        yield return Create("SkillCancel", 230, group: "SkillCancel");
    }

    /// <summary>Returns the current layout as text.</summary>
    public string Write()
    {
        var record = new LayoutRecord(elements.Length, fadingNodes.Length);
        for (int i = 0; i < elements.Length; i++) record.Controls[i] = (elements[i].Place, elements[i].Size);
        for (int i = 0; i < fadingNodes.Length; i++) record.Opacities[i] = fadingNodes[i].Alpha;
        return record.ToString();
    }

    /// <summary>Parses a layout. Returns null if the text is null or isn't a layout.</summary>
    public LayoutRecord? Read(string? text) =>
        text == null ? null : LayoutRecord.Read(text, elements.Length, fadingNodes.Length);

    public void Apply(LayoutRecord record)
    {
        // Place also moves twins and aimer, but doesn't clamp to the window, so CustomLayout calls
        // KeepIn afterwards.
        for (int i = 0; i < elements.Length; i++) (elements[i].Place, elements[i].Size) = record.Controls[i];
        for (int i = 0; i < fadingNodes.Length; i++) fadingNodes[i].Alpha = record.Opacities[i];
    }
}

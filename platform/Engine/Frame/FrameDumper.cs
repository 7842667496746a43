/*
 * Builds the text from the same walk as a checksum: header, globals, player records, then the
 * entities with their components. Shapes turn raw memory into fields, using the frame's heap, so a
 * new component kind needs no code here.
 */
using System.Text;

namespace Velmora.Engine;

/// <summary>Prints a frame as text for debugging, one field per line.</summary>
public static unsafe class FrameDumper
{
    public static string Dump(Frame frame)
    {
        var text = new StringBuilder($"Tick: {frame.Tick}\nchecksum : {frame.Checksum():x16}\n");
        Shape.Of(frame.Rules.Globals).Print(text, frame.Heap, frame.GlobalsMemory, "globals");
        for (int slot = 0; slot < Frame.MaxPlayers; slot++)
            if (frame.GetRecord(slot) is { } record) text.Append($"record of player {slot} : {record}\n");
        foreach (var entity in frame.All())
        {
            text.Append($"Entity {entity.Index:0000}\n");
            foreach (var kind in frame.Kinds)
            {
                // Null means that the entity lacks this kind, which then leaves no line.
                byte* component = frame.FindRaw(kind, entity.Index);
                if (component != null) kind.Shape.Print(text, frame.Heap, component, kind.Name, 1);
            }
        }
        return text.ToString();
    }
}

using System.Text.Json;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>A script of lessons, as a file of data/tutorials has it.</summary>
public sealed record Tutorial(TutorialStep[] tutorial_steps)
{
    static readonly JsonSerializerOptions loose = new() { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true, RespectNullableAnnotations = true };

    /// <summary>Null when there is no such script or it can't be read: then there is no lesson, and the game goes on.</summary>
    public static Tutorial? Read(string name)
    {
        string file = DataPath.Of("tutorials", name + ".json");
        try { return JsonSerializer.Deserialize<Tutorial>(File.ReadAllText(file), loose); }
        catch (Exception e) when (e is IOException or JsonException)
        {
            Console.Error.WriteLine($"{file}: {e.Message}");
            return null;
        }
    }
}

/// <summary>One thing that is said, and what it speaks of.</summary>
/// <param name="target_obj">the widget to look at: its id, or "panel/id" for one inside another; empty for none</param>
/// <param name="text">a term of the texts</param>
/// <param name="isClickable">a tap on the target presses it</param>
/// <param name="isReplacingNextButton">a tap on the target leads on</param>
public readonly record struct TutorialStep(string target_obj, string text, bool isClickable, bool isReplacingNextButton);

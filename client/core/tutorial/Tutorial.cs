using System.Text.Encodings.Web;
using System.Text.Json;
using System.Text.Json.Serialization;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>A script of lessons, as a file of data/tutorials has it.</summary>
/// <param name="tutorial_steps">one after the other</param>
public sealed record Tutorial(TutorialStep[] tutorial_steps)
{
    static readonly JsonSerializerOptions loose =
        new() { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true,
            RespectNullableAnnotations = true, RespectRequiredConstructorParameters = true };
    static readonly JsonSerializerOptions plain = new() { Encoder = JavaScriptEncoder.UnsafeRelaxedJsonEscaping };

    /// <summary>Null when there is no such script or it can't be read: then there is no lesson, and the game goes on.</summary>
    public static Tutorial? Read(string name)
    {
        try { return Open(name); }
        catch (InvalidDataException e)
        {
            Engine.Log.Error(e.Message);
            return null;
        }
    }

    /// <summary>Complains about a script that is missing or broken.</summary>
    public static Tutorial Open(string name)
    {
        string file = DataPath.Of("tutorials", name + ".json");
        try { return Parse(File.ReadAllText(file)); }
        catch (IOException e) { throw new InvalidDataException(e.Message, e); }
        catch (JsonException e) { throw new InvalidDataException($"{file}, line {(e.LineNumber ?? 0) + 1}: {e.Message.Split(" Path:")[0]}", e); }
    }

    public static Tutorial Parse(string json) => JsonSerializer.Deserialize<Tutorial>(json, loose) ?? throw new JsonException("there is no script in it");

    /// <summary>As a file has it: a line for each step.</summary>
    public string Write() => $$"""
        {
          "tutorial_steps": [
            {{string.Join(",\n    ", tutorial_steps.Select(step => JsonSerializer.Serialize(step, plain)))}}
          ]
        }
        """;
}

/// <summary>One thing that is said, and what it speaks of.</summary>
/// <param name="target_obj">the widget to look at: its id, or "panel/id" for one inside another; empty for none</param>
/// <param name="text">a term of the texts</param>
/// <param name="isClickable">a tap on the target presses it</param>
/// <param name="isReplacingNextButton">a tap on the target leads on</param>
[method: JsonConstructor]
public readonly record struct TutorialStep(string target_obj, string text, bool isClickable, bool isReplacingNextButton);

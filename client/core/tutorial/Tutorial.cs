using System.Text.Encodings.Web;
using System.Text.Json;
using System.Text.Json.Serialization;
using Velmora.Screen.Storage;

namespace Velmora.Client.Core;

/// <summary>A tutorial script from data/tutorials.</summary>
/// <param name="tutorial_steps">the steps in order</param>
public sealed record Tutorial(TutorialStep[] tutorial_steps)
{
    static readonly JsonSerializerOptions readOptions =
        new() { ReadCommentHandling = JsonCommentHandling.Skip, AllowTrailingCommas = true,
            RespectNullableAnnotations = true, RespectRequiredConstructorParameters = true };
    static readonly JsonSerializerOptions writeOptions =
        new() { Encoder = JavaScriptEncoder.UnsafeRelaxedJsonEscaping };

    /// <summary>
    /// Reads a script. If it is missing or invalid, logs the error and returns null, so that the client goes on without
    /// a tutorial.
    /// </summary>
    public static Tutorial? Read(string name)
    {
        try { return Open(name); }
        catch (InvalidDataException e)
        {
            Engine.Log.Error(e.Message);
            return null;
        }
    }

    /// <summary>Reads a script. Throws <see cref="InvalidDataException"/> if it is missing or invalid.</summary>
    public static Tutorial Open(string name)
    {
        string file = DataPath.Combine("tutorials", name + ".json");
        try { return Parse(File.ReadAllText(file)); }
        catch (IOException e) { throw new InvalidDataException(e.Message, e); }
        catch (JsonException e)
        {
            string reason = e.Message.Split(" Path:")[0];
            throw new InvalidDataException($"{file}, line {(e.LineNumber ?? 0) + 1}: {reason}", e);
        }
    }

    public static Tutorial Parse(string json) =>
        JsonSerializer.Deserialize<Tutorial>(json, readOptions)
            ?? throw new JsonException("the file contains no script");

    /// <summary>Returns the script as it is written to a file: one line for each step.</summary>
    public string Write() => $$"""
        {
          "tutorial_steps": [
            {{string.Join(",\n    ", tutorial_steps.Select(step => JsonSerializer.Serialize(step, writeOptions)))}}
          ]
        }
        """;
}

/// <summary>A step of a tutorial: a text, and the widget that it explains.</summary>
/// <param name="target_obj">ID of the widget, or "panel/id" for a widget inside another one; empty for none</param>
/// <param name="text">a term of the text table</param>
/// <param name="isClickable">whether a tap on the widget presses it</param>
/// <param name="isReplacingNextButton">whether a tap on the widget continues the tutorial</param>
[method: JsonConstructor]
public readonly record struct TutorialStep(string target_obj, string text, bool isClickable,
    bool isReplacingNextButton);

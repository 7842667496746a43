using System.Net.Http.Json;
using System.Text.Json;

namespace Velmora.Client.Core;

/// <summary>
/// Translates texts from players if the edition has a translation service. The service receives <c>from</c>, <c>to</c>
/// and <c>text</c>, and responds with a <c>translation</c> or an <c>error</c>.
/// </summary>
public static class Translator
{
    sealed record TranslatorResponse(string? Translation = null, string? Error = null);

    static readonly HttpClient http = new() { Timeout = TimeSpan.FromSeconds(15),
        MaxResponseContentBufferSize = 1 << 20 };

    /// <param name="from">the language of the text, such as "zh-CN"</param>
    /// <param name="to">the language of the translation</param>
    /// <returns>null if there is no service or it has failed</returns>
    public static async Task<string?> Translate(string text, string from, string to)
    {
        if (Cloud.Edition.Translator.Length == 0 || from == to) return null;
        TranslatorResponse response;
        try
        {
            using var reply = await http.PostAsJsonAsync(Cloud.Edition.Translator, new { from, to, text });
            response = await reply.Content.ReadFromJsonAsync<TranslatorResponse>() ?? new();
        }
        catch (Exception error) when (error is HttpRequestException or TaskCanceledException or JsonException
            or InvalidOperationException or UriFormatException)
        {
            response = new(Error: error.Message);
        }
        Engine.Log.Message($"---:{text} {response.Translation} {response.Error}");
        return response.Translation is { Length: > 0 } translation ? translation : null;
    }
}

/*
 * Builds GET, multipart POST and JSON PUT requests and passes them all to Send, which adds the
 * headers, awaits the answer and hands the parsed JSON to the callback. A failed request is logged
 * and the callback isn't called. An answer that isn't a JSON object still calls it, with null.
 */
using System.Net.Http.Headers;
using System.Text;
using System.Text.Json;

namespace Velmora.Client.Rewards;

/// <summary>Questions to a web server that answers in JSON. Whoever asks hears the answer on his own thread, and nothing after a failure.</summary>
public static class Web
{
    /// <param name="data">a file; then <paramref name="value"/> is its name</param>
    public readonly record struct Param(string key, string value, byte[]? data = null);

    public readonly record struct Header(string key, string value);

    static readonly HttpClient http = new();

    public static Task Get(string url, Action<JsonElement?> onRequest) => Send(new(HttpMethod.Get, url), [], onRequest);

    public static Task Post(string url, List<Param> @params, Action<JsonElement?> onRequest) => Post(url, [], @params, onRequest);

    public static Task Post(string url, List<Header> headers, List<Param> @params, Action<JsonElement?> onRequest)
    {
        var form = new MultipartFormDataContent();
        // A parameter with bytes becomes a file part, with the key as field name and the value as
        // file name. With null or empty data, the value itself is sent as text.
        foreach (var (key, value, data) in @params)
            if (data is { Length: > 0 }) form.Add(new ByteArrayContent(data), key, value);
            else form.Add(new StringContent(value), key);
        return Send(new(HttpMethod.Post, url) { Content = form }, headers, onRequest);
    }

    public static Task Put(string url, List<Header> headers, string jsonData, Action<JsonElement?> onRequest) =>
        Send(new(HttpMethod.Put, url) { Content = new StringContent(jsonData, Encoding.UTF8, new MediaTypeHeaderValue("application/json")) }, headers, onRequest);

    static async Task Send(HttpRequestMessage request, List<Header> headers, Action<JsonElement?> onRequest)
    {
        string text;
        try
        {
            foreach (var (key, value) in headers) request.Headers.TryAddWithoutValidation(key, value);
            Simulation.Log.Message("Calling:: " + request.RequestUri);
            using var answer = await http.SendAsync(request);
            text = await answer.EnsureSuccessStatusCode().Content.ReadAsStringAsync();
        }
        catch (Exception fault) when (fault is HttpRequestException or TaskCanceledException or InvalidOperationException)
        {
            Simulation.Log.Error(fault.Message);
            return;
        }
        Simulation.Log.Message(text);
        // Stands outside the try, so an exception from the callback reaches whoever awaits the
        // task and isn't logged as a failed request.
        onRequest(Parse(text));
    }

    static JsonElement? Parse(string text)
    {
        // The document isn't disposed here, because the returned element reads from its memory.
        // "{}" gives an element, "[1]" and malformed text give null.
        try { return JsonDocument.Parse(text).RootElement is { ValueKind: JsonValueKind.Object } read ? read : null; }
        catch (JsonException) { return null; }
    }
}

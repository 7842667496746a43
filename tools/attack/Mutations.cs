using System.Collections;
using System.Collections.Concurrent;
using System.Reflection;
using System.Text.Json;
using System.Text.Json.Nodes;
using System.Text.Json.Serialization;

namespace Velmora.Tools;

/// <summary>
/// Creates requests of every kind that the server knows: well-formed, but with wrong content. The kinds are found by
/// reflection, so new ones are included. Later requests use the names of rooms, matches and rows from earlier
/// responses, because the server would reject random names at once.
/// </summary>
sealed class Mutations(int seed)
{
    const int MaxDepth = 5, MaxWords = 1000, MaxWordLength = 100;

    /// <summary>Requests that aren't sent, because all later requests of the session would be rejected.</summary>
    static readonly Type[] endingRequests = [typeof(SignOut)];

    public static Type[] Kinds { get; } = [.. new[] { typeof(Envelope), typeof(ActionContext) }
        .SelectMany(static knownType => knownType.Assembly.GetTypes())
        .Where(static type => !type.IsAbstract && !type.ContainsGenericParameters)
        .Where(static type => type.GetInterfaces().Any(IsRequest))
        .Except(endingRequests).OrderBy(static type => type.Name)];

    static bool IsRequest(Type type) => type.IsGenericType && type.GetGenericTypeDefinition() == typeof(IRequest<>);

    /// <summary>How many of the <see cref="numbers"/> are small. Most requests use one of these.</summary>
    const int SmallNumbers = 8;

    static readonly long[] numbers =
        [0, 1, 2, 3, 5, 7, 10, 100, 1000, -1, -2, 27015, 999_999, int.MaxValue, int.MinValue, uint.MaxValue,
            long.MaxValue, long.MinValue];
    static readonly string[] properties =
    [
        .. typeof(RoomProperties).GetFields().Concat(typeof(PlayerProperties).GetFields())
            .Select(static field => field.GetValue(null))
            .Select(static key => key?.GetType().GetProperty("Name")?.GetValue(key) as string).OfType<string>()
    ];

    readonly Random random = new(seed);
    readonly ConcurrentQueue<string> words = new(
    [
        "", " ", "a", "0", "-1", "&", "/", ":", "%", "'", "\"", "\n", "\0", "\ud83d", "🐈", "é\u0301", "null", "..",
        "eu", "sa", "test", "TeamRoom", "key 123456", "userId", "objectId", "createdAt", "updatedAt",
        "level", "stars", "userName", "isFinish", "hideRecord", new('x', 99), new('9', 99), new('x', 5000),
        "UserForm", "QualifyingForm", "CustomForm", "MailForm", "CompetitionRecordForm", "UserCustomPermissions",
        "HeroPriceList", "_User", "_Match"
    ]);

    /// <summary>The requests that the server answered with an internal error: kind and content.</summary>
    public ConcurrentQueue<string> Errors { get; } = [];
    public int SentCount;
    public int AcceptedCount;

    /// <summary>Sends this many requests of each kind.</summary>
    public async Task SendRequests(Connection player, int countPerKind, CancellationToken end = default,
        Action? onAccepted = null)
    {
        for (int i = 0; i < countPerKind; i++)
            foreach (var kind in Kinds)
            {
                if (end.IsCancellationRequested) return;
                string body;
                lock (random) body = CreateValueOf(kind, 0)?.ToJsonString(CloudJson.Options) ?? "null";
                Interlocked.Increment(ref SentCount);
                try
                {
                    var content = JsonDocument.Parse(body).RootElement;
                    string sender = player.SignedIn!.User.Id;
                    var request = new QueuedChange(sender, kind.Name, Guid.NewGuid(), content, Written: 0, Until: 0,
                        Failure: "");
                    var response = await player.Send(request);
                    Interlocked.Increment(ref AcceptedCount);
                    onAccepted?.Invoke();
                    CollectWords(response);
                }
                catch (CloudException exception) when (exception.Code == CloudError.InternalError)
                {
                    Errors.Enqueue($"{kind.Name} {body}");
                }
                catch (CloudException) { }
            }
    }

    void CollectWords(JsonElement response)
    {
        switch (response.ValueKind)
        {
            case JsonValueKind.Object:
                foreach (var field in response.EnumerateObject()) CollectWords(field.Value);
                break;
            case JsonValueKind.Array:
                foreach (var element in response.EnumerateArray().Take(5)) CollectWords(element);
                break;
            case JsonValueKind.String when response.GetString() is { Length: <= MaxWordLength } word:
                words.Enqueue(word);
                if (words.Count <= MaxWords) break;
                words.TryDequeue(out var oldestWord);
                if (oldestWord == "") words.Enqueue("");            // the empty text always stays
                break;
        }
    }

    // ---- random content

    /// <summary>Returns true with a probability of 1 / <paramref name="oneIn"/>.</summary>
    bool IsRare(int oneIn) => random.Next(oneIn) == 0;
    long ChooseNumber() => numbers[random.Next(numbers.Length)];

    string ChooseText()
    {
        string[] allWords = [.. words];
        string word = allWords[random.Next(allWords.Length)];
        return IsRare(10) ? word + allWords[random.Next(allWords.Length)] : word;
    }

    JsonNode? CreateValue(int depth) => random.Next(depth < MaxDepth ? 7 : 5) switch
    {
        0 => null,
        1 => ChooseNumber(),
        2 => ChooseText(),
        3 => IsRare(2),
        4 => 1e-30,
        5 => new JsonArray([.. Enumerable.Range(0, random.Next(4)).Select(_ => CreateValue(depth + 1))]),
        _ => CreateMap(() => ChooseText(), () => CreateValue(depth + 1))
    };

    JsonObject CreateMap(Func<string> key, Func<JsonNode?> value)
    {
        var map = new JsonObject();
        for (int i = random.Next(4); i > 0; i--) map[key()] = value();
        return map;
    }

    JsonNode? CreateValueOf(Type type, int depth)
    {
        if (IsRare(30)) return CreateValue(depth);
        if (Nullable.GetUnderlyingType(type) is { } inner) return IsRare(3) ? null : CreateValueOf(inner, depth);
        if (type == typeof(string)) return ChooseText();
        if (type == typeof(bool)) return IsRare(2);
        if (type == typeof(Guid)) return Guid.NewGuid().ToString();
        if (type.IsEnum)
        {
            if (IsRare(8)) return random.Next(-1, 100);
            var values = Enum.GetValues(type);
            return Convert.ToInt32(values.GetValue(random.Next(values.Length)));
        }
        if (type.IsPrimitive) return numbers[random.Next(IsRare(3) ? numbers.Length : SmallNumbers)];
        if (type == typeof(byte[])) return Convert.ToBase64String(new byte[random.Next(200)]);
        if (type == typeof(JsonElement)) return CreateValue(depth);
        if (type == typeof(Properties))
            return CreateMap(() => IsRare(4) ? ChooseText() : properties[random.Next(properties.Length)],
                () => IsRare(4) ? new JsonArray(ChooseNumber()) : CreateValue(MaxDepth));
        if (depth > MaxDepth) return null;
        if (type.IsAssignableTo(typeof(IDictionary)))
            return CreateMap(ChooseText, () => CreateValueOf(type.GetGenericArguments()[1], depth + 1));
        if (type.IsAssignableTo(typeof(IEnumerable)))
        {
            var elementType = type.GetElementType()
                ?? (type.IsGenericType ? type.GetGenericArguments()[^1] : typeof(JsonElement));
            int count = IsRare(20) ? 50 : random.Next(4);
            return new JsonArray([.. Enumerable.Range(0, count).Select(_ => CreateValueOf(elementType, depth + 1))]);
        }
        var message = new JsonObject();
        foreach (var property in type.GetProperties(BindingFlags.Public | BindingFlags.Instance))
            if (!property.IsDefined(typeof(JsonIgnoreAttribute)) && property.GetIndexParameters().Length == 0
                && !IsRare(40))
                message[property.Name] = CreateValueOf(property.PropertyType, depth + 1);
        foreach (var field in type.GetFields(BindingFlags.Public | BindingFlags.Instance))
            message[field.Name] = CreateValueOf(field.FieldType, depth + 1);
        return message;
    }
}

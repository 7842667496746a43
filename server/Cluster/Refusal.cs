namespace Velmora.Server;

/// <summary>A refused request, as servers send it to each other.</summary>
[GenerateSerializer, Immutable]
readonly record struct Refusal(int Code, string Message);

[RegisterConverter]
sealed class RefusalConverter : IConverter<CloudException, Refusal>
{
    public CloudException ConvertFromSurrogate(in Refusal refusal) => new(refusal.Code, refusal.Message);

    public Refusal ConvertToSurrogate(in CloudException refusal) => new(refusal.Code, refusal.Message);
}

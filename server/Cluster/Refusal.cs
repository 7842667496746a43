namespace Velmora.Server;

/// <summary>A refusal on its way from one machine to another.</summary>
[GenerateSerializer, Immutable]
readonly record struct Refusal(int Code, string Message);

[RegisterConverter]
sealed class RefusalConverter : IConverter<CloudException, Refusal>
{
    public CloudException ConvertFromSurrogate(in Refusal refusal) => new(refusal.Code, refusal.Message);

    public Refusal ConvertToSurrogate(in CloudException refusal) => new(refusal.Code, refusal.Message);
}

namespace Velmora.Server;

/// <summary>The error of a rejected request, as servers send it to each other.</summary>
[GenerateSerializer, Immutable]
readonly record struct CloudExceptionSurrogate(int Code, string Message);

[RegisterConverter]
sealed class CloudExceptionConverter : IConverter<CloudException, CloudExceptionSurrogate>
{
    public CloudException ConvertFromSurrogate(in CloudExceptionSurrogate surrogate) =>
        new(surrogate.Code, surrogate.Message);

    public CloudExceptionSurrogate ConvertToSurrogate(in CloudException exception) =>
        new(exception.Code, exception.Message);
}

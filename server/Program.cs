using Velmora.Server;

try
{
    await using var server = await VelmoraServer.Start(ServerOptions.Read(args));
    Console.WriteLine("Velmora's server listens at " + server.Address);
    await server.Ended;
    return 0;
}
catch (Exception mistake) when (mistake is FormatException or IOException or System.Data.Common.DbException)
{
    Console.Error.WriteLine(mistake.Message);
    return 2;
}

namespace Velmora.Online;

/// <summary>Signing in and out over a connection.</summary>
public static class SigningIn
{
    const int Attempts = 3;

    extension(Connection connection)
    {
        /// <summary>With this device's key; one that the server doesn't know gets a new account, if wanted.</summary>
        public async Task<User> SignIn(DeviceKey key, bool isNew = false) =>
            (await connection.Enter(key, signature => new SignInWithKey(key.Public, signature, isNew))).User;

        /// <summary>With an account of a platform. The key alone serves from then on.</summary>
        public Task<SignedIn> SignIn(DeviceKey key, string platform, Dictionary<string, string> proof, string name = "") =>
            connection.Enter(key, signature => new SignInWithPlatform(platform, proof, key.Public, signature, name));

        async Task<SignedIn> Enter(DeviceKey key, Func<byte[], IRequest<SignedIn>> ask)
        {
            for (int attempt = 1; ; attempt++)
                try
                {
                    string challenge = await connection.Ask(new AskChallenge());
                    var signed = await connection.Ask(ask(key.Sign(challenge, await connection.Address())));
                    connection.SignedIn = signed;
                    connection.Key = DeviceKey.Read(key.Secret);            // the caller's may not last
                    return signed;
                }
                // The connection has broken in between.
                catch (CloudException refusal) when (refusal.Code == Refused.StaleChallenge && attempt < Attempts) { }
        }

        /// <summary>
        /// From this moment on nobody is signed in, and whatever is still asked for this account is refused. The session ends when
        /// the server hears of it, or by age.
        /// </summary>
        public Task SignOut()
        {
            if (connection.SignedIn is not { } signed) return Task.CompletedTask;
            connection.SignedIn = null;
            return connection.Ask(new SignOut(signed.Session));
        }
    }
}

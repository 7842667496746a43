namespace Velmora.Online;

/// <summary>Sign-in and sign-out over a connection.</summary>
public static class SignInExtensions
{
    const int Attempts = 3;

    extension(Connection connection)
    {
        /// <summary>
        /// Signs in with this device's key. If <paramref name="isNew"/>, the server creates an account for an unknown
        /// key.
        /// </summary>
        public async Task<User> SignIn(DeviceKey key, bool isNew = false)
        {
            var signedIn = await connection.SignInWithRetries(key,
                signature => new SignInWithKey(key.PublicKey, signature, isNew));
            return signedIn.User;
        }

        /// <summary>Signs in with a platform account. Afterwards the key alone is enough.</summary>
        public Task<SignedIn> SignIn(DeviceKey key, string platform, Dictionary<string, string> credentials,
            string name = "") =>
            connection.SignInWithRetries(key,
                signature => new SignInWithPlatform(platform, credentials, key.PublicKey, signature, name));

        async Task<SignedIn> SignInWithRetries(DeviceKey key, Func<byte[], IRequest<SignedIn>> createRequest)
        {
            for (int attempt = 1; ; attempt++)
                try
                {
                    string challenge = await connection.Request(new GetChallenge());
                    var address = await connection.GetAddress();
                    byte[] signature = key.Sign(challenge, address);
                    var signedIn = await connection.Request(createRequest(signature));
                    connection.SignedIn = signedIn;
                    connection.Key = DeviceKey.Parse(key.PrivateKey);   // the caller may dispose the original
                    return signedIn;
                }
                // The connection broke after the challenge was issued. Request a new challenge.
                catch (CloudException exception)
                    when (exception.Code == CloudError.StaleChallenge && attempt < Attempts) { }
        }

        /// <summary>
        /// Signs the player out at once. Requests of this account that have no response yet fail. The session ends when
        /// the server receives this request, or when the session expires.
        /// </summary>
        public Task SignOut()
        {
            if (connection.SignedIn is not { } signedIn) return Task.CompletedTask;
            connection.SignedIn = null;
            return connection.Request(new SignOut(signedIn.Session));
        }
    }
}

namespace Velmora.Client.Match;

/// <summary>Shows an object only to the player whose hero owns it.</summary>
public sealed unsafe class ItemInvisible : LookComponent
{
    /// <summary>Whether the component has any effect.</summary>
    public bool isOnlyToOneselfShow;

    protected override void Begin()
    {
        if (!isOnlyToOneselfShow || Item == null || View.GetComponent<FogOfWarClient>() is not { } fowClient) return;
        fowClient.isOnlyToOneselfShow = true;
        fowClient.isOneself = Item->Owner == GameManager.GetLocalPlayer();
    }
}

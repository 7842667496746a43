namespace Velmora.Client.Match;

/// <summary>Only the player whose hero it belongs to sees it.</summary>
public sealed unsafe class ItemInvisible : LookComponent
{
    public bool isOnlyToOneselfShow;

    protected override void Begin()
    {
        if (!isOnlyToOneselfShow || Item == null || View.Component<FogOfWarClient>() is not { } fowClient) return;
        (fowClient.isOnlyToOneselfShow, fowClient.isOneself) = (true, Item->Owner == GameManager.GetLocalPlayer());
    }
}

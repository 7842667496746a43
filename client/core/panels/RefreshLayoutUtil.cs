namespace Velmora.Client.Core;

/// <summary>Updates the layout of a panel shortly after it is shown, when its texts have their final size.</summary>
[ForPartners]
public sealed class RefreshLayoutUtil : Component
{
    ContentFitter? fitter;

    protected override void OnCreate() => fitter = Node.ComponentBelow<ContentFitter>();
    protected override void OnShow() => App.Calls.After(Node, .01f, RefreshLayout);

    public void RefreshLayout()
    {
        App.Stage.Lay();
        fitter?.Fit();
    }
}

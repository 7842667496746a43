namespace Velmora.Client.Core;

/// <summary>Updates the layout of a panel shortly after it is shown, when its texts have their final size.</summary>
[PartnerApi]
public sealed class RefreshLayoutUtil : Component
{
    ContentFitter? fitter;

    protected override void OnCreate() => fitter = Node.GetComponentInChildren<ContentFitter>();
    protected override void OnShow() => App.Scheduler.After(Node, .01f, RefreshLayout);

    public void RefreshLayout()
    {
        App.Stage.UpdateLayout();
        fitter?.Fit();
    }
}

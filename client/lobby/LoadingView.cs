namespace Velmora.Client.Lobby;

/// <summary>The screen that is shown while the client enters a match.</summary>
public sealed class LoadingView() : Panel("loading", opens: static _ => { }, closes: static _ => { })
{
    const float WalkingSpeed = 1.4f;

    [Id] readonly Widget tipTxt_1 = null!;
    [Id] readonly Node runners = null!;
    readonly Tips tips = new(Random.Shared);

    protected override void OnCreate()
    {
        foreach (var image in runners.Children.Cast<Widget>().ToArray())
        {
            string cat = image.Look.Split('/', ':')[1];
            PuppetNode.Replace(image, App.PuppetFiles.Get("puppets/" + cat), "walk").ClipPlayer.Rate = WalkingSpeed;
        }
    }

    protected override void OnShow()
    {
        tips.Restart();
        tips.Next();                          // skips the number of players in the lobby
        tipTxt_1.Text = tips.GetText(tips.Next(), 0);
    }
}

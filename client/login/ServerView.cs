using Velmora.Engine;

namespace Velmora.Client;

/// <summary>
/// Lets players outside China choose the region of their matches, if the edition has several. If they haven't chosen
/// one, the client finds the nearest region and keeps it.
/// </summary>
sealed class ServerView(Node screen) : Component, IRoomListener
{
    /// <summary>The preference that stores the region.</summary>
    public const string RegionKey = "last-fixedRegion";

    const float MaxWait = 5;

    static readonly string[] serverList = ["asia", "eu", "us", "sa"];

    Widget regionServer = null!, regionText = null!;
    Node serverSelectView = null!, fetchingServerMask = null!, connectMask = null!;
    RoomClient? regionSearch;
    float secondsWaited;

    static UserManager CurrentUser => UserManager.Instance;

    public static bool IsNeeded => Cloud.Edition is { IsRegionCN: false, Rooms.HasRegions: true };

    /// <summary>Whether the player could start now. Only then does the screen wait until the region is known.</summary>
    public bool IsPlayerReady { get; set; }

    protected override void OnCreate()
    {
        regionServer = screen.Find<Widget>("regionServer");
        regionText = screen.Find<Widget>("regionText");
        serverSelectView = screen.Find("serverSelectView");
        fetchingServerMask = screen.Find("fetchingServerMask");
        connectMask = screen.Find("connectMask");
        regionServer.Clicked += OnChangeActive;
        var close = serverSelectView.Find<Widget>("close");
        close.Clicked += OnChangeActive;
        close.Attach(new KeyShortcut());
        for (int i = 0; i < serverList.Length; i++)
        {
            string region = serverList[i];
            Button(i).Clicked += () => OnServerButtonClicked(region);
        }
        Show();
        if (CurrentUser.FixedRegion.Length == 0) ConnectToFetchBestRegion();
    }

    protected override void OnDestroy() => regionSearch?.Close();

    protected override void OnUpdate(float time)
    {
        regionSearch?.DispatchEvents();
        regionServer.Visible = IsPlayerReady;
        bool isBlocked = IsPlayerReady && regionSearch != null && CurrentUser.FixedRegion.Length == 0
            && secondsWaited < MaxWait;
        fetchingServerMask.Visible = connectMask.Visible = isBlocked;
        if (!isBlocked) return;
        secondsWaited += time;
        if (secondsWaited >= MaxWait) serverSelectView.Visible = true;
    }

    void ConnectToFetchBestRegion()
    {
        regionSearch = new(Cloud.Connection, this);
        if (regionSearch.Connect(Cloud.Edition.Rooms)) Log.Message("ConnectUsingSettings succeed");
        else Log.Error("ConnectUsingSettings failed");
    }

    public void OnRegionListReceived(IReadOnlyList<Region> regions)
    {
        if (CurrentUser.FixedRegion.Length > 0) return;
        if (regions.Where(region => serverList.Contains(region.Code)).MinBy(region => region.Ping) is not { } best)
            return;
        SelectRegion(best.Code);
        Log.Message("OnRegionPingCompleted " + best.Code);
    }

    void OnServerButtonClicked(string region)
    {
        SelectRegion(region);
        serverSelectView.Visible = false;
    }

    void OnChangeActive() => serverSelectView.Visible = !serverSelectView.Visible;

    void SelectRegion(string region)
    {
        App.Preferences.SetText(RegionKey, region);
        CurrentUser.FixedRegion = region;
        Show();
    }

    void Show()
    {
        regionText.Text = CurrentUser.FixedRegion.Length > 0
            ? ServerUtil.ConvertRegionCodeToText(CurrentUser.FixedRegion)
            : LocalizationUtil.Localization("选择中");
        for (int i = 0; i < serverList.Length; i++)
            App.Screens.ApplyLook(Button(i), serverList[i] == CurrentUser.FixedRegion ? "btn_gold" : "btn_cream");
    }

    Widget Button(int number) => serverSelectView.Find<Widget>($"serverButton{number + 1}");
}

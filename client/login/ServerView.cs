using Velmora.Engine;

namespace Velmora.Client;

/// <summary>
/// Lets players outside China choose the region of their matches, if the edition has several regions. If a player
/// hasn't chosen a region, the client finds the nearest one and saves it.
/// </summary>
sealed class ServerView(Node screen) : Component, IRoomListener
{
    /// <summary>The preference that stores the region.</summary>
    public const string RegionKey = "last-fixedRegion";

    /// <summary>Seconds to wait for the nearest region. After that, the player must choose a region.</summary>
    const float MaxWait = 5;

    /// <summary>The regions, in the order of their buttons.</summary>
    static readonly string[] serverList = ["asia", "eu", "us", "sa"];

    /// <summary>The button with the chosen region, which opens <see cref="serverSelectView"/>.</summary>
    Widget regionServer = null!;
    Widget regionText = null!;

    /// <summary>The list of all regions.</summary>
    Node serverSelectView = null!;

    /// <summary>These nodes cover the screen while the client looks for the nearest region.</summary>
    Node fetchingServerMask = null!, connectMask = null!;
    RoomClient? regionSearch;
    float secondsWaited;

    static UserManager Player => UserManager.Instance;

    public static bool IsNeeded => Cloud.Edition is { IsRegionCN: false, Rooms.HasRegions: true };

    /// <summary>
    /// Whether the player can start as soon as the region is known. The screen waits for the region only if this is
    /// true.
    /// </summary>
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
            FindRegionButton(i).Clicked += () => OnServerButtonClicked(region);
        }
        ShowChosenRegion();
        if (Player.FixedRegion.Length == 0) ConnectToFetchBestRegion();
    }

    protected override void OnDestroy() => regionSearch?.Close();

    protected override void OnUpdate(float time)
    {
        regionSearch?.DispatchEvents();
        regionServer.Visible = IsPlayerReady;
        bool isBlocked = IsPlayerReady && regionSearch != null && Player.FixedRegion.Length == 0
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
        if (Player.FixedRegion.Length > 0) return;
        if (regions.Where(region => serverList.Contains(region.Code))
            .MinBy(region => region.Ping) is not { } nearestRegion)
            return;
        SelectRegion(nearestRegion.Code);
        Log.Message("OnRegionPingCompleted " + nearestRegion.Code);
    }

    void OnServerButtonClicked(string region)
    {
        SelectRegion(region);
        serverSelectView.Visible = false;
    }

    /// <summary>Opens or closes the list of regions.</summary>
    void OnChangeActive() => serverSelectView.Visible = !serverSelectView.Visible;

    void SelectRegion(string region)
    {
        App.Preferences.SetText(RegionKey, region);
        Player.FixedRegion = region;
        ShowChosenRegion();
    }

    void ShowChosenRegion()
    {
        regionText.Text = Player.FixedRegion.Length > 0
            ? ServerUtil.ConvertRegionCodeToText(Player.FixedRegion)
            : LocalizationUtil.Localization("选择中");
        for (int i = 0; i < serverList.Length; i++)
            App.Screens.ApplyLook(FindRegionButton(i), serverList[i] == Player.FixedRegion ? "btn_gold" : "btn_cream");
    }

    Widget FindRegionButton(int index) => serverSelectView.Find<Widget>($"serverButton{index + 1}");
}

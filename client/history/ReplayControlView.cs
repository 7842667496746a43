using Velmora.Client.Match;
using Velmora.Engine;

namespace Velmora.Client.History;

/// <summary>Stops a replay, changes its speed, and leads forward in it.</summary>
public sealed class ReplayControlView : Component
{
    static readonly float[] speeds = [.5f, 1, 1.5f, 2, 3, 4];

    [Id] readonly Widget pause = null!, pauseButtonTxt = null!, speedDropdown = null!, played = null!, knob = null!, reload = null!, leave = null!;
    [Id("slider")] readonly Widget bar = null!;
    Slider slider = null!;
    int chosen = 1;
    float speed = 1;
    bool isPause;

    static float Progress => MatchSimulation.Session is ReplaySession replay ? (float)replay.Progress : 0;

    protected override void OnCreate()
    {
        IdAttribute.Bind(this, Node);
        ChangeActive();
        Scene.Root.Find<Widget>("followed").Clicked += ChangeActive;
        slider = new(bar, played, knob, 0);
        slider.Changed += OnSliderChanged;
        pause.Clicked += OnPauseReplay;
        speedDropdown.Clicked += () => OnSpeedChanged((chosen + 1) % speeds.Length);
        reload.Clicked += OnReload;
        leave.Clicked += () => GameManager.Leave(App);
        Show();
    }

    protected override void OnUpdate(float time)
    {
        if (Progress > slider.Value) slider.Set(Progress, silent: true);
    }

    /// <summary>A tap on the portrait below clears the view, and another one brings them back.</summary>
    public void ChangeActive() => Node.Visible = !Node.Visible;

    /// <summary>There is no way back.</summary>
    public void OnSliderChanged(float value)
    {
        if (value <= Progress) slider.Set(Progress, silent: true);
        else Tell(EventTypeName.REPLAY_SLIDER, value);
    }

    /// <summary>A paused replay goes on with it later.</summary>
    public void OnSpeedChanged(int index)
    {
        if (index >= 0 && index < speeds.Length) (chosen, speed) = (index, speeds[index]);
        if (!isPause) Tell(EventTypeName.REPLAY_SPEED, speed);
        Show();
    }

    public void OnPauseReplay()
    {
        isPause = !isPause;
        Tell(EventTypeName.REPLAY_SPEED, isPause ? 0 : speed);
        Show();
    }

    public void OnReload() => Scene.Root.Component<LocalReplay>()?.Play(App);

    void Show() =>
        (pauseButtonTxt.Text, speedDropdown.Text) = (MenuManager.Localization(isPause ? "PLAY" : "PAUSE"), Numbers.Exact(speed, "0.##") + "×");

    void Tell(string name, float value) => ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, new FloatData(value)), this);
}

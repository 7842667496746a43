using Velmora.Client.Match;
using Velmora.Engine;

namespace Velmora.Client.History;

/// <summary>Pauses a replay, changes its speed, and jumps forward.</summary>
public sealed class ReplayControlView : Component
{
    static readonly float[] speeds = [.5f, 1, 1.5f, 2, 3, 4];

    [Id] readonly Widget pause = null!, pauseButtonTxt = null!, speedDropdown = null!, played = null!, knob = null!,
        reload = null!, leave = null!;
    [Id("slider")] readonly Widget bar = null!;
    Slider slider = null!;
    int speedIndex = 1;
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
        speedDropdown.Clicked += () => OnSpeedChanged((speedIndex + 1) % speeds.Length);
        reload.Clicked += OnReload;
        leave.Clicked += () => GameManager.Leave(App);
        Show();
    }

    protected override void OnUpdate(float time)
    {
        if (Progress > slider.Value) slider.Set(Progress, silent: true);
    }

    /// <summary>Hides or shows the controls. Runs when the player taps the portrait below them.</summary>
    public void ChangeActive() => Node.Visible = !Node.Visible;

    /// <summary>Jumps forward. A replay can't go back.</summary>
    public void OnSliderChanged(float value)
    {
        if (value <= Progress) slider.Set(Progress, silent: true);
        else Send(EventTypeName.REPLAY_SLIDER, value);
    }

    /// <summary>Changes the speed. A paused replay stays paused, and later continues with the new speed.</summary>
    public void OnSpeedChanged(int index)
    {
        if (index >= 0 && index < speeds.Length)
        {
            speedIndex = index;
            speed = speeds[index];
        }
        if (!isPause) Send(EventTypeName.REPLAY_SPEED, speed);
        Show();
    }

    public void OnPauseReplay()
    {
        isPause = !isPause;
        Send(EventTypeName.REPLAY_SPEED, isPause ? 0 : speed);
        Show();
    }

    /// <summary>Plays the replay from the beginning.</summary>
    public void OnReload() => Scene.Root.GetComponent<LocalReplay>()?.Play(App);

    void Show()
    {
        pauseButtonTxt.Text = MenuManager.Localization(isPause ? "PLAY" : "PAUSE");
        speedDropdown.Text = Numbers.FormatDecimal(speed, "0.##") + "×";
    }

    void Send(string name, float value) =>
        ObjectEventDispatcher.dispatcher.DispatchEvent(new(name, new FloatData(value)), this);
}

using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>In the first seconds of a ladder match a player may put more of his tickets into the pot.</summary>
public sealed class RaiseView : Component
{
    static readonly int[] amounts = [100, 200, 500];

    Node panel = null!;
    NumberLabel countdownTxt = null!;

    protected override void OnCreate()
    {
        panel = Scene.Root.Add(App.Screens.Build("raise"));
        panel.Visible = false;
        countdownTxt = new(panel.Find<Widget>("countdownTxt"));
        panel.Find<Widget>("close").Clicked += () => Hide(playSound: true);
        foreach (int amount in amounts) Button(amount).Clicked += () => OnRaise(amount);
        if (MatchSimulation.ModeType == MatchModeType.LadderMatching) App.Soon.Panel(panel);
    }

    Widget Button(int amount) => panel.Find<Widget>($"raise{amount}Btn");

    /// <summary>Whoever can't pay the smallest stake isn't asked.</summary>
    public void Show()
    {
        int cash = UserManager.Instance.Cash;
        if (cash < amounts[0]) return;
        foreach (int amount in amounts) Button(amount).Visible = cash >= amount;
        panel.Visible = true;
    }

    protected override void OnUpdate(float time)
    {
        if (panel.Visible && MatchSimulation.Verified is { } frame) countdownTxt.Show(GameManager.RaiseUntil - (int)frame.Global.GameTime);
    }

    public void OnRaise(int amount)
    {
        GUISoundManager.Instance?.PlayCommonButtonClick();
        panel.Visible = false;
        // The match counts the whole stake: what was paid before it was left and joined again stays in the pot.
        var own = GameManager.GetLocalPlayer();
        if (MatchSimulation.Verified is { } frame && frame.Has<PlayerData>(own)
            && LocalInputNew.SendCommand(new RaiseCommand { RaiseCount = frame.Get<PlayerData>(own).RaiseCount + amount }))
            _ = TapDataStorage.Instance.UpdateCash(-amount);
    }

    public void Hide(bool playSound)
    {
        if (!panel.Visible) return;
        if (playSound) GUISoundManager.Instance?.PlayCommonButtonClick();
        panel.Visible = false;
    }
}

using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Lets players add tickets to the pot in the first seconds of a ladder match.</summary>
public sealed class RaiseView() : Panel("raise", "raiseView", opens: static _ => { },
    closes: static sounds => sounds.PlayCommonButtonClick())
{
    [Id("countdownTxt")] readonly Widget countdown = null!;
    NumberLabel countdownTxt = null!;
    bool isRaising;

    protected override void OnCreate()
    {
        countdownTxt = new(countdown);
        foreach (int amount in RuntimeConfig.RaiseSteps) Button(amount).Clicked += () => _ = OnRaise(amount);
    }

    Widget Button(int amount) => Widgets.Find<Widget>($"raise{amount}Btn");

    /// <summary>Opens the panel, unless the player can't pay the smallest amount.</summary>
    public void Offer()
    {
        if (UserManager.Instance.Cash >= RuntimeConfig.RaiseSteps[0]) Open();
    }

    public override void Open()
    {
        foreach (int amount in RuntimeConfig.RaiseSteps) Button(amount).Visible = UserManager.Instance.Cash >= amount;
        base.Open();
    }

    protected override void OnUpdate(float time)
    {
        if (IsOpen && MatchSimulation.Verified is { } frame)
            countdownTxt.Show(RuntimeConfig.RaiseUntil - (int)frame.Global.GameTime);
    }

    public Task OnRaise(int amount) => PressHandler.Run(Button(amount), async () =>
    {
        if (isRaising) return;
        isRaising = true;
        try
        {
            var outcome = await Pay(amount);
            if (outcome == Outcome.Done) Hide();
            else ShowToast(outcome.GetFailureText(FailureTexts.Raise));
        }
        finally { isRaising = false; }
    });

    /// <returns>if it isn't Done, nothing was raised or paid</returns>
    static async Task<Outcome> Pay(int amount)
    {
        if (MatchSimulation.Session is not { } match) return Outcome.Refused;
        if (ServerMatch.IdOf(match) is { Length: > 0 } id
            && await TapDataStorage.Instance.Raise(id, amount) is not Outcome.Done and var refused)
            return refused;
        // RaiseCount is the whole stake. It includes what was paid before a reconnection.
        var localHero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Session == match && match.Verified.Has<PlayerData>(localHero))
            LocalInputNew.SendCommand(new RaiseCommand { RaiseCount =
                match.Verified.Get<PlayerData>(localHero).RaiseCount
                + amount });
        return Outcome.Done;
    }

    /// <summary>Closes the panel when its time is over.</summary>
    public void Hide() => Widgets.Visible = false;
}

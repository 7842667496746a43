using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Lets players add tickets to the pot in the first seconds of a ladder match.</summary>
public sealed class RaiseView()
    : Panel("raise", "raiseView", opens: static _ => { }, closes: static sounds => sounds.PlayCommonButtonClick())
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
            else ShowToast(outcome.GetFailureText(FailureTexts.PotRaise));
        }
        finally { isRaising = false; }
    });

    /// <summary>Pays for a raise and tells the match.</summary>
    /// <returns>Done, or the reason why nothing was raised or paid</returns>
    static async Task<Outcome> Pay(int amount)
    {
        if (MatchSimulation.Session is not { } match) return Outcome.Refused;
        string matchId = ServerMatch.IdOf(match);
        if (matchId != "")
        {
            var outcome = await TapDataStorage.Instance.Raise(matchId, amount);
            if (outcome != Outcome.Done) return outcome;
        }
        var localHero = GameManager.GetLocalPlayer();
        if (MatchSimulation.Session != match || !match.Verified.Has<PlayerData>(localHero)) return Outcome.Done;
        // The command contains the whole stake, with all earlier raises.
        var stake = match.Verified.Get<PlayerData>(localHero).RaiseCount + amount;
        LocalInputNew.SendCommand(new RaiseCommand { RaiseCount = stake });
        return Outcome.Done;
    }

    /// <summary>Closes the panel without a sound.</summary>
    public void Hide() => Widgets.Visible = false;
}

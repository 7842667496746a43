using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>In the first seconds of a ladder match a player may put more of his tickets into the pot.</summary>
public sealed class RaiseView() : Panel("raise", "raiseView", opens: static _ => { }, closes: static sounds => sounds.PlayCommonButtonClick())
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

    /// <summary>Whoever can't pay the smallest stake isn't asked.</summary>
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
        if (IsOpen && MatchSimulation.Verified is { } frame) countdownTxt.Show(RuntimeConfig.RaiseUntil - (int)frame.Global.GameTime);
    }

    public Task OnRaise(int amount) => Press.Run(Button(amount), async () =>
    {
        if (isRaising) return;
        isRaising = true;
        try
        {
            var outcome = await Pay(amount);
            if (outcome == Outcome.Done) Hide();
            else Say(outcome.Why(Wanted.Raise));
        }
        finally { isRaising = false; }
    });

    /// <returns>unless it is done nothing was raised, and nothing is paid</returns>
    static async Task<Outcome> Pay(int amount)
    {
        if (MatchSimulation.Session is not { } match) return Outcome.Refused;
        if (ServerMatch.IdOf(match) is { Length: > 0 } id && await TapDataStorage.Instance.Raise(id, amount) is not Outcome.Done and var refused)
            return refused;
        // The match counts the whole stake: what was paid before it was left and joined again stays in the pot.
        var own = GameManager.GetLocalPlayer();
        if (MatchSimulation.Session == match && match.Verified.Has<PlayerData>(own))
            LocalInputNew.SendCommand(new RaiseCommand { RaiseCount = match.Verified.Get<PlayerData>(own).RaiseCount + amount });
        return Outcome.Done;
    }

    /// <summary>Its time is over.</summary>
    public void Hide() => Widgets.Visible = false;
}

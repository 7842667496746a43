namespace Velmora.Client.Social;

/// <summary>
/// The window in which a player selects the reasons for reporting another player. The caller reads the reasons, sends
/// the report and closes the window.
/// </summary>
public sealed class AccusationView() : Panel("dialogs", "accusationView")
{
    /// <summary>The selected reasons, in the order in which the player selected them.</summary>
    public readonly List<int> indexs = [];

    [Id("accusationView")] readonly Node window = null!;
    [Id] readonly Widget titleTxt = null!, cancellationBtn = null!, accusationBtn = null!;
    Toggle[] toggles = [];
    TextField input = null!;

    /// <summary>Called when the player presses the button that sends the report.</summary>
    Action? onAccusation;

    public string Explanation => input.Text;

    protected override void OnCreate()
    {
        foreach (string otherWindowId in (string[])["popUp", "newNameView", "MessagesUI"])
            Widgets.Find(otherWindowId).Visible = false;
        window.Visible = true;
        input = new(window.Find<Widget>("input"), Accuse.MaxExplanationLength);
        toggles = [.. FairPlay.Reasons.Select((_, i) =>
        {
            var row = window.Find<Widget>("toggle" + i);
            var toggle = new Toggle(row, (Widget)row.Children[0], onLook: "check_on", offLook: "check_off");
            toggle.Changed += isOn =>
            {
                row.Look = isOn ? "row_own" : "row";
                if (isOn) indexs.Add(i);
                else indexs.Remove(i);
            };
            row.Look = "row";
            return toggle;
        })];
        cancellationBtn.Clicked += Close;
        CloseButton = cancellationBtn;
        accusationBtn.Clicked += () => onAccusation?.Invoke();
    }

    public void Show(string title, Action onAccusation)
    {
        titleTxt.Text = title;
        this.onAccusation = onAccusation;
        input.Set("");
        foreach (var toggle in toggles) toggle.Set(false);      // also removes the reasons from indexs
        Open();
    }
}

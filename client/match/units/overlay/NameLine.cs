/*
 * Switches the line above a hero between the player's name and a temporary state with its time
 * strip. Update chooses afresh on each call from the unit's data, and a recall takes precedence
 * over the player state for both text and strip length. Texts are kept after their first lookup,
 * so repeated calls don't fetch them again.
 */
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The line above a hero's bar. It shows the player's name. During a temporary state, it shows the state instead, and a
/// strip that gets shorter until the state ends.
/// </summary>
public sealed unsafe class NameLine(Widget line)
{
    static readonly Color harmfulStateColour = new(132, 104, 207), helpfulStateColour = new(0, 255, 255);

    readonly Node temporaryState = line.Parent!.Find("lasting");
    readonly Widget timeStrip = line.Parent.Find<Widget>("left"), stateText = line.Parent.Find<Widget>("what");

    string? name;
    string? recallText;
    (PlayerState State, string Text) cachedState;

    public void Update(in CharacterProxy unit)
    {
        ref readonly var data = ref *unit.CharacterData;
        bool isRecalling = data.IsBackToCity && data.BackToCityTime > 0;
        temporaryState.Visible = isRecalling || data.PlayerState != PlayerState.Normal;
        if (!temporaryState.Visible)
        {
            // Looked up on the first update without a temporary state, then kept for the life of
            // this object.
            name ??= GameManager.NameOf(MatchSimulation.Verified!, unit.Entity);
            line.Text = name;
            return;
        }
        line.Text = "";
        recallText ??= MenuManager.Localization("Recall");
        stateText.Text = isRecalling ? recallText : Localize(data.PlayerState);
        // Time left divided by full time: 1 second left of 4 fills a quarter of the strip.
        var share = isRecalling ? data.BackToCityTime / RuntimeConfig.RecallTime
            : Fp.SafeDiv(data.StateTime, data.ControlTimes.FullDuration);
        timeStrip.Fill = Math.Clamp(share.ToFloat(), 0, 1);
        timeStrip.Tint = data.PlayerState == PlayerState.Disappear ? helpfulStateColour : harmfulStateColour;
    }

    string Localize(PlayerState state)
    {
        if (state != cachedState.State) cachedState = (state, MenuManager.Localization(state.ToString()));
        return cachedState.Text;
    }
}

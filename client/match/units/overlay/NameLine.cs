using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The line over a hero's bar: his name, or what is happening to him.</summary>
public sealed unsafe class NameLine(Widget line)
{
    static readonly Color negative = new(71, 50, 99), positive = new(0, 255, 255);

    string? name;
    string? recall;
    (PlayerState State, string Text) said;

    public void Update(in CharacterProxy unit)
    {
        ref readonly var data = ref *unit.CharacterData;
        string text;
        float share = 0;
        if (data.PlayerState != PlayerState.Normal)
        {
            text = Say(data.PlayerState);
            share = Fp.SafeDiv(data.StateTime, data.Held.Whole).ToFloat();
        }
        else text = name ??= GameManager.NameOf(MatchSimulation.Verified!, unit.Entity);
        if (data.IsBackToCity && data.BackToCityTime > 0)
        {
            text = recall ??= MenuManager.Localization("Recall");
            share = (data.BackToCityTime / RuntimeConfig.RecallTime).ToFloat();
        }
        line.Tint = data.PlayerState == PlayerState.Disappear ? positive : negative;
        (line.Text, line.Fill) = (text, Math.Clamp(share, 0, 1));
    }

    string Say(PlayerState state)
    {
        if (state != said.State) said = (state, MenuManager.Localization(state.ToString()));
        return said.Text;
    }
}

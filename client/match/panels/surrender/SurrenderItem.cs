namespace Velmora.Client.Match;

public enum SurrenderVoteType { None, Agree, Refuse }

/// <summary>The mark of one vote: a green paw for yes, a red paw for no.</summary>
public readonly struct SurrenderItem(Widget image)
{
    static readonly Color agreeColour = new(62, 212, 62), refuseColour = new(255, 93, 60);

    public void ShowVote(SurrenderVoteType type)
    {
        image.Visible = type != SurrenderVoteType.None;
        if (image.Visible) image.Tint = type == SurrenderVoteType.Agree ? agreeColour : refuseColour;
    }
}

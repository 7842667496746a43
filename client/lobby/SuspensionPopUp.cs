using System.Globalization;

namespace Velmora.Client.Lobby;

/// <summary>
/// Shows for how long the player can't search for a match, because they haven't confirmed the last one. It closes when
/// that time is over.
/// </summary>
public sealed class SuspensionPopUp : PopUpUI
{
    const int ClockTextSize = 72;

    /// <summary>The label with the remaining time.</summary>
    Widget clockLabel = null!;
    int shownSeconds = -1;

    protected override void OnCreate()
    {
        base.OnCreate();
        Node.Ids = ["suspension"];
        clockLabel = Node.Find<Widget>("message");
    }

    public void ShowPopUp()
    {
        Show(MenuManager.Localization("匹配暂停"), "", MenuManager.Localization("确定"), "");
        shownSeconds = -1;
        UpdateSuspensionTime();
    }

    protected override void OnUpdate(float time)
    {
        base.OnUpdate(time);
        UpdateSuspensionTime();
    }

    public void UpdateSuspensionTime()
    {
        float secondsLeft = UserManager.Instance.SuspensionTime;
        if (secondsLeft <= 0)
        {
            Hide();
            return;
        }
        if ((int)secondsLeft == shownSeconds) return;
        shownSeconds = (int)secondsLeft;
        string clock =
            string.Create(CultureInfo.InvariantCulture,
                $"{shownSeconds / 3600:D2}:{shownSeconds / 60 % 60:D2}:{shownSeconds % 60:D2}");
        clockLabel.Text = $"{MenuManager.Localization("上次找到的对局你没来，再次匹配还要等")}\n<size={ClockTextSize}>{clock}</size>";
    }
}

using System.Globalization;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Whether the daily tasks can be done, and the season has a reward on every level that somebody can grant.</summary>
sealed class RewardCheck(DataFolder data, Content content)
{
    const int Levels = 120;

    static readonly string[] rewards = ["goldCoins", "experience", "voucher", "heroChest", "skin"];

    public void Run()
    {
        CheckTasks(data.Read("online/tasks.json"));
        var season = data.Read("online/season.json");
        foreach (var skin in (DataNode[])[season["skin"] ?? season, .. season["skins"]?.Items ?? []])
            if (!content.Heroes.Any(hero => hero.Skins.Index().Any(own => skin.Text == $"{hero.HeroName}_{own.Index + 1}")))
                data.Complain(skin, $"a season's skin is named as \"HERO_1\", and there is no \"{skin.Text}\"");
        foreach (string track in (string[])["ordinary", "elite"]) CheckTrack(season[track] ?? season, isElite: track == "elite");
    }

    void CheckTasks(DataNode tasks)
    {
        foreach (var task in tasks["challenges"]?.Items ?? [])
        {
            foreach (var (name, value) in task.Fields)
                if (!value.IsText) data.Complain(value, $"{name} is written as text, numbers too");
            if (!IsCount(task["maxProgress"]) || !IsCount(task["rewardAmount"])) data.Complain(task, "maxProgress and rewardAmount are numbers above 0");
            if (task["rewardId"]?.Text is not ("coin" or "voucher")) data.Complain(task, "a task is paid in \"coin\" or \"voucher\"");
        }
    }

    void CheckTrack(DataNode track, bool isElite)
    {
        if (track.Items.Count != Levels) data.Complain(track, $"a season has {Levels} levels");
        for (int i = 0; i < track.Items.Count; i++)
        {
            var reward = track.Items[i];
            if (reward["level"]?.Text != (i + 1).ToString(CultureInfo.InvariantCulture)) data.Complain(reward, $"this is the reward of level {i + 1}");
            if (!rewards.Contains(reward["rewardType"]?.Text)) data.Complain(reward, $"a season gives {string.Join(", ", rewards)}");
            if (!IsCount(reward["rewardCount"])) data.Complain(reward, "a level without a reward could be claimed for nothing");
            if (reward["isElite"]?.Text != (isElite ? "true" : "false")) data.Complain(reward, "isElite tells the elite list from the ordinary one");
            if (reward["rewardType"]?.Text == "heroChest" && !(isElite && i == 0)) data.Complain(reward, "the hero chest stands on the first elite level");
        }
    }

    static bool IsCount(DataNode? value) => int.TryParse(value?.Text, NumberStyles.None, CultureInfo.InvariantCulture, out int count) && count > 0;
}

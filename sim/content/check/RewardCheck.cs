/*
 * Reads the daily tasks and the season's data and reports each broken rule at its node, then goes
 * on with the next. Run checks the tasks first, then the season's skins against the heroes in
 * content, and last the ordinary and the elite track with the same method. IsCount decides for
 * both tasks and levels whether a text is a usable amount.
 */
using System.Globalization;
using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Checks the daily tasks, and that each level of the season has a valid reward.</summary>
sealed class RewardCheck(DataFolder data, Content content)
{
    const int LevelCount = 120;

    static readonly string[] rewards = ["goldCoins", "experience", "voucher", "heroChest", "skin"];

    public void Run()
    {
        CheckTasks(data.Read("online/tasks.json"));
        var season = data.Read("online/season.json");
        // The season node takes the place of a missing "skin", so that an error has a node to
        // point to.
        foreach (var skin in (DataNode[])[season["skin"] ?? season, .. season["skins"]?.Items ?? []])
        {
            // Skins are numbered from 1 in the order of the hero's list: the skin at index 0 of
            // the hero NAME is "NAME_1".
            bool exists = content.Heroes.Any(hero =>
                hero.Skins.Index().Any(entry => skin.Text == $"{hero.HeroName}_{entry.Index + 1}"));
            if (!exists)
                data.ReportError(skin, $"there is no \"{skin.Text}\"; a season's skin is written as \"HERO_1\"");
        }
        foreach (string track in (string[])["ordinary", "elite"])
            CheckTrack(season[track] ?? season, isElite: track == "elite");
    }

    void CheckTasks(DataNode tasks)
    {
        foreach (var task in tasks["challenges"]?.Items ?? [])
        {
            foreach (var (name, value) in task.Fields)
                if (!value.IsText) data.ReportError(value, $"{name} must be text, even if it is a number");
            if (!IsCount(task["maxProgress"]) || !IsCount(task["rewardAmount"]))
                data.ReportError(task, "maxProgress and rewardAmount must be numbers above 0");
            if (task["rewardId"]?.Text is not ("coin" or "voucher"))
                data.ReportError(task, "rewardId must be \"coin\" or \"voucher\"");
        }
    }

    void CheckTrack(DataNode track, bool isElite)
    {
        // A wrong number of levels doesn't end the check; the levels that exist are still checked
        // one by one.
        if (track.Items.Count != LevelCount) data.ReportError(track, $"a season needs {LevelCount} levels");
        for (int i = 0; i < track.Items.Count; i++)
        {
            var reward = track.Items[i];
            if (reward["level"]?.Text != (i + 1).ToString(CultureInfo.InvariantCulture))
                data.ReportError(reward, $"the level of this reward must be {i + 1}");
            if (!rewards.Contains(reward["rewardType"]?.Text))
                data.ReportError(reward, $"rewardType must be one of {string.Join(", ", rewards)}");
            if (!IsCount(reward["rewardCount"]))
                data.ReportError(reward,
                    "a level without a reward could be claimed for nothing; rewardCount must be above 0");
            // The value is compared as text, so a reward without isElite is reported in both
            // tracks.
            if (reward["isElite"]?.Text != (isElite ? "true" : "false"))
                data.ReportError(reward, "isElite must be true in the elite list, and only there");
            // Index 0 is level 1, so a hero chest at elite level 2 or anywhere in the ordinary
            // track is an error.
            if (reward["rewardType"]?.Text == "heroChest" && !(isElite && i == 0))
                data.ReportError(reward, "only the first elite level can have the hero chest");
        }
    }

    /// <summary>
    /// Only digits are allowed, without sign, space or separator. "0", a missing value and a number
    /// beyond the range of int don't count.
    /// </summary>
    static bool IsCount(DataNode? value) =>
        int.TryParse(value?.Text, NumberStyles.None, CultureInfo.InvariantCulture, out int count) && count > 0;
}

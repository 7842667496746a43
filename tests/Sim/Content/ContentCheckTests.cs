/*
 * Tests the content check against the real game data and against damaged copies of it. The real
 * data must give no errors. For the other tests, DataCopy provides a copy in which Replace swaps a
 * piece of text and returns the number of its line, or Delete removes a file. ContentCheck.Run
 * then has to report an error that starts with that file and line. The data is found relative to
 * this source file, so the tests need the source tree on the disk.
 */
using System.Runtime.CompilerServices;

namespace Velmora.Sim.Tests;

public class ContentCheckTests
{
    /// <summary>
    /// The path begins with the file name, so the first ".." removes that, and the other three
    /// leave Content, Sim and tests. What remains is the root of the repository with its data
    /// folder. Moving this file to another depth breaks the path, also for other tests that use it.
    /// </summary>
    public static readonly string DataRoot = Path.GetFullPath(Path.Combine(GetSourcePath(), "../../../../data"));

    /// <summary>
    /// The compiler fills in the path of the calling source file if the argument is left out. The
    /// call must therefore stay in this file and pass nothing.
    /// </summary>
    static string GetSourcePath([CallerFilePath] string path = "") => path;

    /// <summary>
    /// Comparing with an empty list makes a failure show the errors that were found.
    /// </summary>
    [Fact]
    public void Content_check_finds_no_errors_in_the_game_data() => Assert.Empty(ContentCheck.Run(DataRoot));

    /// <summary>
    /// Each case breaks one thing in a copy of the data. The report must name the file, the line and the fix.
    /// </summary>
    [Theory]
    // names that don't exist
    [InlineData("heroes/huamulan/hero.json", "\"ProjectilePrototype\": \"skill_1\"",
        "\"ProjectilePrototype\": \"skil_1\"", "no prototype heroes/huamulan/skil_1")]
    [InlineData("heroes/shengnv/hero.json", "\"base\": \"shared/hero\"", "\"base\": \"shared/heroe\"",
        "no prototype shared/heroe")]
    [InlineData("shared/prototypes.json", "\"area\": { \"base\": \"object\"", "\"area\": { \"base\": \"area\"",
        "shared/area is based on shared/area, too")]
    [InlineData("heroes/lizi/hero.json", "1301", "1399", "the shop has no 1399")]
    [InlineData("heroes/order.json", "\"huniu\"", "\"huni\"", "data/heroes/huni/hero.json is missing")]
    [InlineData("equipment/commodities.json", "[\"StrikeHard\"]", "[\"StrikeHarder\"]", "has no StrikeHarder")]
    [InlineData("map/garden.json", "\"fishfruit\"", "\"fruitfish\"", "no prototype map/fruitfish")]
    [InlineData("bots/bots.json", "\"only\": [\"shy\"", "\"only\": [\"shi\"", "there is no shi")]
    [InlineData("bots/bots.json", "\"foes\": [\"timid\"", "\"foes\": [\"timed\"", "there is no timed")]
    // invalid words and numbers
    [InlineData("heroes/yanke/hero.json", "\"Speed\": 16", "\"Sped\": 16", "has no \"Sped\"")]
    [InlineData("heroes/yanke/hero.json", "\"EnemyTeam, Destroy\"", "\"EnemyTeam Destroy\"",
        "has no \"EnemyTeam Destroy\"")]
    [InlineData("heroes/yanke/hero.json", "\"Coins\": 2888", "\"Coins\": \"2888\"", "expected a whole number")]
    [InlineData("map/units.json", "\"Radius\": 1.25 }", "\"Radius\": 1.25, }]", "']'")]
    [InlineData("heroes/lizi/hero.json", "\"DontWait\": true", "\"AnimationPlayTime\": 1",
        "\"AnimationPlayTime\" belongs to the match")]
    [InlineData("heroes/shidun/hero.json", "{ \"STATS\": { \"Value\": -0.3 }", "{ \"STAT\": { \"Value\": -0.3 }",
        "is one of ")]
    // skill objects and abilities
    [InlineData("heroes/shidun/hero.json", "\"STATS\": { \"Value\": -0.3 }", "\"STATS\": { \"Flags\": \"Restore\" }",
        "add the flag MultipleShots")]
    [InlineData("heroes/shidun/hero.json", "\"AirborneGravity\": -20", "\"AirborneGravity\": 20", "never comes down")]
    [InlineData("heroes/yueling/hero.json", "\"DamageType\": \"Magic\", \"Value\": -",
        "\"DamageType\": \"Magic\", \"Value\": ", "damage is negative")]
    [InlineData("heroes/dianmao/hero.json", "\"PlayerStateTime\": 1.2", "\"PlayerStateTime\": 2.2", "may last 1.3")]
    [InlineData("heroes/yanke/hero.json", "\"Radius\": 0.33", "\"Radius\": 0.34", "Radius must be 0.33 at most")]
    [InlineData("heroes/lizi/hero.json", "\"DontWait\": true", "\"DontWait\": false", "attacks need DontWait")]
    [InlineData("heroes/wukong/hero.json", "\"IsMagicExemptionControl\": true", "\"IsMagicExemptionControl\": false",
        "a dash needs both exemptions")]
    [InlineData("heroes/shengnv/hero.json", "\"PhysicalDamage\": { \"Value\": -", "\"PhysicalDamage\": { \"Value\": ",
        "attack is stored negative")]
    [InlineData("heroes/lizi/hero.json", "\"AttackRange\": 6.5", "\"AttackRange\": 7.5", "must not outrange towers")]
    // the shop and the garden
    [InlineData("equipment/commodities.json", "\"Price\": 230", "\"Price\": 330", "heroes start with no more")]
    [InlineData("equipment/commodities.json", "\"PhysicalDamage\": -60 }", "\"PhysicalDamage\": -16 }",
        "an upgrade must not lower a stat")]
    [InlineData("equipment/skills.json", "[\"echo\", \"echo_run\"]", "[]", "Echo spawns 1")]
    [InlineData("map/garden.json", "[-41, 7.75]", "[-51, 7.75]", "must lie in a later column")]
    [InlineData("map/garden.json", "[-74, 1.1875]", "[-74, 1.19]", "must be a multiple of 1/16")]
    // texts and looks
    [InlineData("heroes/huamulan/words.tsv", "\tSpear Point\t", "\t\t", "a row needs 6 cells")]
    [InlineData("heroes/hunmo/words.tsv", "{0} magic damage that marks", "magic damage that marks",
        "the same {0} and {names} must appear")]
    [InlineData("heroes/hunmo/words.tsv", "lo marca durante 6 s", "lo marca durante 5 s",
        "the same numbers must appear")]
    [InlineData("texts/game.tsv", "\tPosiciones\t", "\tRankings\t", "\"Rankings\" isn't translated")]
    [InlineData("heroes/huamulan/hero.json", "\"点枪\"", "\"点抢\"", "has the words for \"点抢\"")]
    [InlineData("heroes/huamulan/hero.json", "\"spear_point\"", "\"spear_pint\"", "no look spear_pint.svg")]
    [InlineData("heroes/huamulan/fx/spear_point.json", "\"loop\":{", "\"lop\":{", "clip lop is never played")]
    [InlineData("heroes/baozhu/fx/double_banger.json", "smoke_puff", "smoke_pff", "no effect smoke_pff for ItemTrail")]
    [InlineData("heroes/diaosou/fx/fish_hook.json", "\"animName\":\"caught\"", "\"animName\":\"cought\"",
        "no clip cought for ItemSwitchImage")]
    [InlineData("heroes/baozhu/hero.json", "\"SfxOnCreate\": \"blast\"", "\"SfxOnCreate\": \"blst\"",
        "no sound heroes/baozhu/blst")]
    [InlineData("emoticons.json", "\"index\": 103", "\"index\": 102", "another emoticon has this index")]
    [InlineData("emoticons.json", "cat_2:cry", "cat_2:cri", "and a clip from")]
    [InlineData("emoticons.json", "\"比心\"", "\"比手\"", "has the words for \"比手\"")]
    // prices and rewards
    [InlineData("heroes/dianmao/hero.json", "\"Vouchers\": 188", "\"Vouchers\": 18.8", "a whole number of Vouchers")]
    [InlineData("online/rows.json", "\"name\": \"月铃\"", "\"name\": \"月灵\"", "there is no hero 月灵")]
    [InlineData("online/rows.json", "英雄:虎妞&", "英雄:虎牛&", "there is no hero 虎牛")]
    [InlineData("online/rows.json", "\"level\": 7,", "\"level\": 8,", "level of this rank must be 7")]
    [InlineData("online/season.json", "\"skin\": \"石墩_1\"", "\"skin\": \"石墩_2\"", "is written as \"HERO_1\"")]
    [InlineData("online/season.json", "\"悟空_1\", \"石墩_1\"", "\"悟空_1\", \"石墩_2\"", "there is no \"石墩_2\"")]
    [InlineData("online/season.json", "{\"level\": 7, \"rewardType\": \"goldCoins\", \"rewardCount\": 100",
        "{\"level\": 7, \"rewardType\": \"goldCoins\", \"rewardCount\": 0", "a level without a reward")]
    [InlineData("online/season.json", "{\"level\": 9, \"rewardType\": \"goldCoins\"",
        "{\"level\": 9, \"rewardType\": \"diamonds\"", "must be one of")]
    [InlineData("online/tasks.json", "\"maxProgress\": \"30\"", "\"maxProgress\": 30", "must be text")]
    [InlineData("online/tasks.json", "\"赢得2场对战\"", "\"赢得3场对战\"", "has the words for \"赢得3场对战\"")]
    public void Content_check_names_file_line_and_fix(string file, string correctText, string wrongText, string fix)
    {
        // Each case gets a copy of its own, so the damage neither reaches the real data nor adds
        // up between cases. It's disposed of at the end of the test, even if an assertion fails.
        using var copy = new DataCopy(DataRoot);
        // The correct text has to stand in the data exactly as the row quotes it, including
        // spaces. Whoever changes such a value, say the price of 230, has to adapt the row as
        // well.
        int line = copy.Replace(file, correctText, wrongText);
        Assert.Contains(ContentCheck.Run(copy.Root),
            error => error.StartsWith($"data/{file}:{line}: ") && error.Contains(fix));
    }

    /// <summary>
    /// A skill needs three things: an item that names it, an entry in skills.json, and a rule in
    /// the code. This test supplies the first two, so only the rule is missing.
    /// </summary>
    [Fact]
    public void Content_check_reports_an_equipment_skill_without_a_rule()
    {
        using var copy = new DataCopy(DataRoot);
        // The returned line isn't needed, because the error is expected in the other file.
        copy.Replace("equipment/commodities.json", "[\"StrikeHard\"]", "[\"StrikeHard\", \"Purr\"]");
        // The new entry takes the line where "Cut" stood and moves that one down, so the returned
        // line is the one of "Purr". Without this entry, the check would have an unknown skill
        // name to complain about instead.
        int line = copy.Replace("equipment/skills.json", "  \"Cut\":",
            "  \"Purr\": { \"Passive\": \"啃噬\" },\n  \"Cut\":");
        // The whole beginning of the message is compared here, so the line and the name of the
        // skill must both be right.
        Assert.Contains(ContentCheck.Run(copy.Root),
            error => error.StartsWith($"data/equipment/skills.json:{line}: there is no rule called Purr"));
    }

    /// <summary>A missing file is reported at the place that refers to it.</summary>
    [Theory]
    [InlineData("heroes/huamulan/kill.ogg", "heroes/huamulan/hero.json", "{")]
    [InlineData("heroes/huamulan/icon_2.svg", "heroes/huamulan/hero.json", "\"Skills\"")]
    [InlineData("heroes/huamulan/look_1.svg", "heroes/huamulan/hero.json", "\"Skins\"")]
    [InlineData("art/items/1303.svg", "equipment/commodities.json", "\"1303\"")]
    public void Content_check_reports_a_missing_file_where_it_is_used(string file, string referrer, string reference)
    {
        // The copy has to hold pictures and sounds as well as text files, since these are what the
        // rows delete.
        using var copy = new DataCopy(DataRoot);
        // Replacing the text with itself changes nothing. It's a way to learn the line on which
        // the reference stands.
        int line = copy.Replace(referrer, reference, reference);
        copy.Delete(file);
        // The message has to name two files: it starts with the one that needs the missing file,
        // and then says which one is missing. Both paths begin with "data/", although the check
        // runs on a copy in another folder.
        Assert.Contains(ContentCheck.Run(copy.Root),
            error => error.StartsWith($"data/{referrer}:{line}: data/{file} is missing; "));
    }
}

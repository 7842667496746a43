/*
 * Measures the names and descriptions of heroes, skins, skills, equipment and heirlooms in the
 * widgets that display them, once per language. Each round sets the language, builds the pages,
 * feeds them the texts and destroys the pages again. Misfits gather in one TextFitCheck, which is
 * asserted only at the end, so a single run reports the problems of all languages.
 */
using Velmora.Client.Equipment;
using Velmora.Client.Heroes;
using Velmora.Client.Match;
using Velmora.Client.Tests.Gallery;
using Velmora.Running;

namespace Velmora.Client.Tests.Heroes;

public sealed class HeroTextFitTests
{
    [Fact]
    public void Texts_of_heroes_skills_equipment_and_heirlooms_fit_in_every_language()
    {
        using var test = new TestScene();
        var check = new TextFitCheck(test.App, test.Root);
        var heroes = GameData.Heroes;
        foreach (string language in TextTable.Languages)
        {
            // Must come before the pages and texts are made, because Localization and IsLatin
            // below depend on the current language.
            test.App.Texts.Language = language;
            Node heroPage = check.Screen("hero");
            Node heirloomPage = check.Screen("gear");
            Node builds = check.Screen("builds");
            Node shop = check.Screen("matchshop");
            Node heroPanel = check.Screen("heropanel");
            Check(heroPage, "HeroName", heroes.Select(static hero => hero.HeroName));
            Check(builds, "HeroName", heroes.Select(static hero => hero.HeroName));
            Check(heirloomPage, "selectionHero", heroes.Select(static hero => hero.HeroName));
            Check(check.Part("picker", "hero"), "HeroNameTxt", heroes.Select(static hero => hero.HeroName));
            // Calls the checker directly because these names are localized in the query; the local
            // Check would localize them a second time.
            check.Check(check.Part("hero", "look"), "nameTxt",
                heroes.SelectMany(static hero => hero.Skins)
                    .Select(static skin => MenuManager.Localization(skin.Name)));

            var skills = heroes.SelectMany(static hero => hero.Skills.Select(skill => (Hero: hero, Skill: skill)))
                .ToArray();
            Check(heroPage, "skillName", skills.Select(static entry => entry.Skill.Name));
            check.Check(heroPanel, "skillName",
                skills.Select(static entry => SkillTexts.FormatName(entry.Skill, level: 6)));
            // Both pages have a widget named skillDesc, and each must hold the same level 6
            // descriptions.
            foreach (var page in (Node[])[heroPage, heroPanel])
                check.Check(page, "skillDesc", skills.Select(static entry =>
                    SkillTexts.Describe(entry.Skill, SkillTexts.GetStartingStats(entry.Hero), level: 6)));

            var items = GameData.ShopEquipment.ToArray();
            var details = items.Select(commodity => CommodityTexts.FormatDescription(commodity,
                !test.App.Texts.IsLatin))
                .ToArray();
            Check(check.Part("builds", "good"), "nameTxt", items.Select(static commodity => commodity.Name));
            Check(check.Part("matchshop", "ware"), "nameTxt", items.Select(static commodity => commodity.Name));
            Check(builds, "detailName", items.Select(static commodity => commodity.Name));
            // Drops the first line, which the builds page shows apart from the text: "A\nB"
            // becomes "B". Without a line break, IndexOf gives -1, the range starts at 0 and the
            // whole text is checked.
            check.Check(builds, "text", details.Select(static text => text[(text.IndexOf('\n') + 1)..]));
            check.Check(shop, "detailsTxt", details);

            var heirlooms = Enum.GetValues<Sim.InheritType>().SelectMany(HeirloomSets.GetHeirlooms)
                .Select(static piece => piece.Title).ToArray();
            Check(check.Part("gear", "slot"), "nameTxt", heirlooms);
            foreach (string id in (string[])["nameTxt2", "nameTxt3"]) Check(heirloomPage, id, heirlooms);
            Check(check.Screen("chests").Find("card"), "nameTxt", heirlooms);
            // Iterates over a copy, as destroying a node changes the list of children. Clearing
            // the root keeps pages in one language from piling up under the next.
            foreach (var node in test.Root.Children.ToArray()) node.Destroy();
        }
        Assert.True(check.Errors.Count == 0, string.Join('\n', check.Errors));

        // For raw terms only: it localizes each one before measuring. Finished texts go to
        // check.Check.
        void Check(Node node, string id, IEnumerable<string> terms) =>
            check.Check(node, id, terms.Select(MenuManager.Localization));
    }
}

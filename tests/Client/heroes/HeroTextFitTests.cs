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
        var labels = new TextFitCheck(test.App, test.Root);
        var heroes = GameData.Heroes;
        foreach (string language in TextTable.Languages)
        {
            test.App.Texts.Language = language;
            Node cat = labels.Screen("hero");
            Node gear = labels.Screen("gear");
            Node builds = labels.Screen("builds");
            Node shop = labels.Screen("matchshop");
            Node sheet = labels.Screen("heropanel");
            Check(cat, "HeroName", heroes.Select(static hero => hero.HeroName));
            Check(builds, "HeroName", heroes.Select(static hero => hero.HeroName));
            Check(gear, "selectionHero", heroes.Select(static hero => hero.HeroName));
            Check(labels.Part("picker", "hero"), "HeroNameTxt", heroes.Select(static hero => hero.HeroName));
            labels.Check(labels.Part("hero", "look"), "nameTxt",
                heroes.SelectMany(static hero => hero.Skins)
                    .Select(static skin => UserManager.Instance.GetLocalizationSkinName(skin.Name)));

            var skills = heroes.SelectMany(static hero => hero.Skills.Select(skill => (Hero: hero, Skill: skill)))
                .ToArray();
            Check(cat, "skillName", skills.Select(static one => one.Skill.Name));
            labels.Check(sheet, "skillName", skills.Select(static one => SkillTexts.Name(one.Skill, level: 6)));
            foreach (var page in (Node[])[cat, sheet])
                labels.Check(page, "skillDesc", skills.Select(static one =>
                    SkillTexts.Describe(one.Skill, SkillTexts.AtStart(one.Hero), level: 6)));

            var items = GameData.ShopEquipment.ToArray();
            var details = items.Select(commodity => CommodityTexts.Details(commodity, !test.App.Texts.IsLatin))
                .ToArray();
            Check(labels.Part("builds", "good"), "nameTxt", items.Select(static commodity => commodity.Name));
            Check(labels.Part("matchshop", "ware"), "nameTxt", items.Select(static commodity => commodity.Name));
            Check(builds, "detailName", items.Select(static commodity => commodity.Name));
            labels.Check(builds, "text", details.Select(static text => text[(text.IndexOf('\n') + 1)..]));
            labels.Check(shop, "detailsTxt", details);

            var heirlooms = Enum.GetValues<Sim.InheritType>().SelectMany(HeirloomSets.GetHeirlooms)
                .Select(static piece => piece.Title).ToArray();
            Check(labels.Part("gear", "slot"), "nameTxt", heirlooms);
            foreach (string id in (string[])["nameTxt2", "nameTxt3"]) Check(gear, id, heirlooms);
            Check(labels.Screen("chests").Find("card"), "nameTxt", heirlooms);
            foreach (var node in test.Root.Children.ToArray()) node.Destroy();
        }
        Assert.True(labels.Narrow.Count == 0, string.Join('\n', labels.Narrow));

        void Check(Node node, string id, IEnumerable<string> terms) =>
            labels.Check(node, id, terms.Select(MenuManager.Localization));
    }
}

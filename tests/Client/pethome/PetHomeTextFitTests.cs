/*
 * Checks that the texts of the pet home, its book, its feed and its card board fit their labels in
 * every language. For each language it builds the screens and parts, feeds every text from the
 * game's tables and some fixed ones through the checker, then destroys the nodes before the next
 * round. The checker collects errors along the way, so a single run reports all of them at the
 * end.
 */
using Velmora.Client.Tests.Gallery;
using Velmora.Running;

namespace Velmora.Client.Tests.PetHome;

public sealed class PetHomeTextFitTests : IDisposable
{
    readonly TestScene test = new();
    readonly TextFitCheck check;

    /// <summary>
    /// The checker works on the app and root of the test scene, so the language set and the nodes
    /// destroyed below are the ones it sees.
    /// </summary>
    public PetHomeTextFitTests() => check = new(test.App, test.Root);

    public void Dispose() => test.Dispose();

    [Fact]
    public void Texts_of_the_pet_home_fit_in_every_language()
    {
        var tables = PetConfigInfo.OfGame.petConfigData;
        foreach (string language in TextTable.Languages)
        {
            // Has to come before the checks, since terms are formatted in whatever language is
            // current at that time.
            test.App.Texts.Language = language;
            Node room = check.Screen("pethome");
            Node cabinet = check.Screen("petbook");
            Node story = cabinet.Find("collectionPopUp");
            Node post = check.Part("petfeed", "post");
            Node collectionRow = check.Part("petbook", "find");
            Node shopItem = check.Part("pethome", "ware");
            Node card = check.Part("petboard", "CardFront");
            Check(room, "words", tables.chatBubblels.Select(static bubble => bubble.content));
            Check(room, "homeTipsText", tables.homeGrowthValue.unlockContent.Select(static piece => piece.tips));
            // Each window title is a fixed part followed by a cat's name, so every cat is tried
            // with every title.
            string[] titles = ["食物 - |", "玩具 - |", "学习 - |", "零花钱 - |"];
            foreach (string window in (string[])["foodView", "toyView", "studyView", "pocketMoneyView"])
                Check(room.Find(window), "titleText",
                    tables.cats.SelectMany(cat => titles.Select(title => title + cat.name)));
            Check(room.Find("petInfoView"), "characterText", tables.cats.Select(static cat => cat.character));
            Check(room.Find("petInfoView"), "stateText",
            [
                "情绪低落|，肚子空空的|，想要更多的零花钱|[. ]|准备和朋友出去玩",
                "非常愉悦|，食物快没了|，零花钱不够花|[. ]|想要一个人静静"
            ]);
            Check(shopItem, "nameText", tables.foods.Select(static food => food.name)
                .Concat(tables.toys.Select(static toy => toy.name)));
            Check(shopItem, "describeText", tables.foods.Select(static food => food.describe)
                .Concat(tables.toys.Select(static toy => toy.describe)));
            Check(post, "contentText", tables.events.Select(static trip => trip.content));
            Check(post, "addressText", tables.events.Select(static trip => trip.location));
            var collectionItems = CollectionConfig.OfGame.collectionDefines;
            Check(post, "collectionNameText", collectionItems.Select(static item => item.name));
            Check(post, "collectionDescribeText", collectionItems.Select(static item => item.describe));
            Check(story, "title", collectionItems.Select(static item => item.name));
            Check(story, "description", collectionItems.Select(static item => item.describe));
            Check(collectionRow, "colName", collectionItems.Select(static item => item.name));
            Check(card, "fishCardDesc", ["少量", "一些", "较多", "大量", "超大量", "高奖励", "无奖励", "钻石", "损失", "银鱼干"]);
            Check(card, "fishNum", ["抽卡", "休息"]);
            // Copied to an array first, because destroying a node changes the list of children
            // that would otherwise be walked.
            foreach (var node in test.Root.Children.ToArray()) node.Destroy();
        }
        Assert.Empty(check.Errors);
    }

    /// <summary>
    /// Terms are the game's own Chinese texts, and formatting turns them into what the player sees.
    /// </summary>
    void Check(Node node, string id, IEnumerable<string> terms) =>
        check.Check(node, id, terms.Select(term => test.App.Texts.Format(term)));
}

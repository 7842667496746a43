using Velmora.Client.Tests.Gallery;
using Velmora.Running;

namespace Velmora.Client.Tests.PetHome;

public sealed class PetHomeTextFitTests : IDisposable
{
    readonly TestScene test = new();
    readonly TextFitCheck labels;

    public PetHomeTextFitTests() => labels = new(test.App, test.Root);

    public void Dispose() => test.Dispose();

    [Fact]
    public void Texts_of_the_pet_home_fit_in_every_language()
    {
        var tables = PetConfigInfo.OfGame.petConfigData;
        foreach (string language in TextTable.Languages)
        {
            test.App.Texts.Language = language;
            Node room = labels.Screen("pethome");
            Node cabinet = labels.Screen("petbook");
            Node story = cabinet.Find("collectionPopUp");
            Node post = labels.Part("petfeed", "post");
            Node book = labels.Part("petbook", "find");
            Node ware = labels.Part("pethome", "ware");
            Node card = labels.Part("petboard", "CardFront");
            Check(room, "words", tables.chatBubblels.Select(static bubble => bubble.content));
            Check(room, "homeTipsText", tables.homeGrowthValue.unlockContent.Select(static piece => piece.tips));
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
            Check(ware, "nameText", tables.foods.Select(static food => food.name)
                .Concat(tables.toys.Select(static toy => toy.name)));
            Check(ware, "describeText", tables.foods.Select(static food => food.describe)
                .Concat(tables.toys.Select(static toy => toy.describe)));
            Check(post, "contentText", tables.events.Select(static trip => trip.content));
            Check(post, "addressText", tables.events.Select(static trip => trip.location));
            var finds = CollectionConfig.OfGame.collectionDefines;
            Check(post, "collectionNameText", finds.Select(static find => find.name));
            Check(post, "collectionDescribeText", finds.Select(static find => find.describe));
            Check(story, "title", finds.Select(static find => find.name));
            Check(story, "description", finds.Select(static find => find.describe));
            Check(book, "colName", finds.Select(static find => find.name));
            Check(card, "fishCardDesc", ["少量", "一些", "较多", "大量", "超大量", "高奖励", "无奖励", "钻石", "损失", "银鱼干"]);
            Check(card, "fishNum", ["抽卡", "休息"]);
            foreach (var node in test.Root.Children.ToArray()) node.Destroy();
        }
        Assert.Empty(labels.Narrow);
    }

    void Check(Node node, string id, IEnumerable<string> terms) =>
        labels.Check(node, id, terms.Select(term => test.App.Texts.Format(term)));
}

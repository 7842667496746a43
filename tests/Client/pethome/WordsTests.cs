/*
 * Puts every text that can come from the pet home's tables into its label, in each language, and
 * notes those that don't fit or are printed too small. The screens are built anew for each
 * language and destroyed after it. Failures gather in a list that is checked once at the end, so
 * one run names every language, label and text concerned.
 */
using Velmora.Running;

namespace Velmora.Client.Tests.PetHome;

/// <summary>Tables of screens have one sample of each text; here are all that come there.</summary>
public sealed class WordsTests : IDisposable
{
    /// <summary>
    /// The least print size a text may shrink to and still pass.
    /// </summary>
    const float Smallest = 18;

    readonly TestScene test = new();
    readonly List<string> narrow = [];

    public void Dispose() => test.Dispose();

    [Fact]
    public void Whatever_she_says_or_finds_has_room_in_every_language()
    {
        var tables = PetConfigInfo.OfGame.petConfigData;
        foreach (string language in TextTable.Languages)
        {
            // Set before the screens are built and the texts are translated, as both use the
            // current language.
            test.App.Texts.Language = language;
            Node room = test.Root.Add(test.App.Screens.Build("pethome")), cabinet = test.Root.Add(test.App.Screens.Build("petbook")),
                story = cabinet.Find("collectionPopUp");
            Node post = Part("petfeed", "post"), book = Part("petbook", "find"), ware = Part("pethome", "ware"), card = Part("petboard", "CardFront");
            Try(room, "words", tables.chatBubblels.Select(static bubble => bubble.content));
            Try(room, "homeTipsText", tables.homeGrowthValue.unlockContent.Select(static piece => piece.tips));
            foreach (string window in (string[])["foodView", "toyView", "studyView", "pocketMoneyView"])
                Try(room.Find(window), "titleText",
                    tables.cats.SelectMany(static cat => (string[])["食物 - |" + cat.name, "玩具 - |" + cat.name, "学习 - |" + cat.name, "零花钱 - |" + cat.name]));
            Try(room.Find("petInfoView"), "characterText", tables.cats.Select(static cat => cat.character));
            Try(room.Find("petInfoView"), "stateText", ["情绪低落|，肚子空空的|，想要更多的零花钱|[. ]|准备和朋友出去玩", "非常愉悦|，食物快没了|，零花钱不够花|[. ]|想要一个人静静"]);
            Try(ware, "nameText", tables.foods.Select(static food => food.name).Concat(tables.toys.Select(static toy => toy.name)));
            Try(ware, "describeText", tables.foods.Select(static food => food.describe).Concat(tables.toys.Select(static toy => toy.describe)));
            Try(post, "contentText", tables.events.Select(static trip => trip.content));
            Try(post, "addressText", tables.events.Select(static trip => trip.location));
            var finds = CollectionConfig.OfGame.collectionDefines;
            // The row in the book shows only a name, so its description id is empty and skipped
            // below.
            foreach (var (node, name, describe) in new[] { (post, "collectionNameText", "collectionDescribeText"),
                (story, "title", "description"), (book, "colName", "") })
            {
                Try(node, name, finds.Select(static find => find.name));
                if (describe != "") Try(node, describe, finds.Select(static find => find.describe));
            }
            Try(card, "fishCardDesc", ["少量", "一些", "较多", "大量", "超大量", "高奖励", "无奖励", "钻石", "损失", "银鱼干"]);
            Try(card, "fishNum", ["抽卡", "休息"]);
            // The copy keeps the loop valid while each destroyed node leaves the list of children.
            foreach (var node in test.Root.Kids.ToArray()) node.Destroy();
        }
        Assert.Empty(narrow);
    }

    Node Part(string screen, string part) => test.Root.Add(test.App.Screens.Part(screen, part));

    /// <summary>
    /// Tries the texts one after another in the same label. A text fails if it can't be measured
    /// into its space, or if it fits only in a print below the limit.
    /// </summary>
    void Try(Node node, string id, IEnumerable<string> texts)
    {
        var widget = node.Find<Widget>(id);
        // Windows start hidden, and so may their parts. The label and everything above it are
        // shown before the layout, so that it gets its real size.
        for (Node? up = widget; up != null; up = up.Parent) up.Visible = true;
        test.App.Stage.Lay();
        foreach (string text in texts)
        {
            widget.Text = test.App.Texts.Say(text);
            if (!widget.Measure()) narrow.Add($"{test.App.Texts.Language}: {id} has no room for \"{widget.Text}\"");
            else if (widget.Print < Smallest) narrow.Add($"{test.App.Texts.Language}: {id} prints {widget.Print:0.#}: \"{widget.Text}\"");
        }
    }
}

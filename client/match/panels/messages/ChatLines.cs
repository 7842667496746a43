namespace Velmora.Client.Match;

/// <summary>Fills a list with messages. Each line is as high as its text.</summary>
sealed class ChatLines
{
    readonly Node page;
    readonly ScrollList list;
    readonly Func<Node> createLine;
    readonly bool isNewestFirst;

    public ChatLines(ScrollList list, bool isNewestFirst)
    {
        this.list = list;
        this.isNewestFirst = isNewestFirst;
        createLine = list.CreateRow;
        page = new() { Size = new(list.Size.X, 0) };
        list.CreateRow = () => page;                              // one long row, so that the list scrolls as usual
    }

    /// <summary>Replaces all lines.</summary>
    public void Show(IEnumerable<string> texts)
    {
        foreach (var line in page.Children.ToArray()) line.Destroy();
        page.Size.Y = 0;
        foreach (string text in texts) Add(text);
    }

    public void Add(string text)
    {
        var line = (Widget)createLine();
        line.Text = text;
        line.Size.X = page.Size.X;
        line.ClipsToBounds = true;                                // lines out of sight aren't drawn
        line.Attach(new ContentFitter { FitsWidth = false, FitsHeight = true }).Fit();
        line.Anchor = Vector2.Zero;
        line.Pivot = Vector2.Zero;
        line.Position = new(0, isNewestFirst ? 0 : page.Size.Y);
        if (isNewestFirst)
            foreach (var olderLine in page.Children) olderLine.Position.Y += line.Size.Y;
        page.Add(line);
        page.Size.Y += line.Size.Y;
        bool isAtEnd = list.IsAtEnd;
        list.Step = page.Size;
        list.Count = 1;
        // If the player reads older messages, these stay in place on the screen.
        if (!isNewestFirst && isAtEnd) list.ScrollToEnd();
        else if (isNewestFirst && list.Offset > 0) list.Offset += line.Size.Y;
    }
}

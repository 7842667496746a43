namespace Velmora.Client.Tests.Gallery;

/// <summary>
/// Checks whether all texts that may appear in a widget fit, in the current language. The tables of screens contain
/// only one sample of each text.
/// </summary>
sealed class TextFitCheck(App app, Node root)
{
    const float MinPrintSize = 18;

    /// <summary>A line for each text that doesn't fit, or is printed too small to read.</summary>
    public List<string> Errors { get; } = [];

    public Node Part(string screen, string part) => root.Add(app.Screens.BuildPart(screen, part));
    public Node Screen(string name) => root.Add(app.Screens.Build(name));

    public void Check(Node node, string id, IEnumerable<string> texts)
    {
        var label = node.Find<Widget>(id);
        for (Node? ancestor = label; ancestor != null; ancestor = ancestor.Parent) ancestor.Visible = true;
        app.Stage.UpdateLayout();
        foreach (string text in texts)
        {
            label.Text = text;
            if (!label.FitsText())
                Errors.Add($"{app.Texts.Language}, {node.SourceFile}: {id} has no room for \"{text}\"");
            else if (label.MinFontSize < MinPrintSize)
                Errors.Add($"{app.Texts.Language}, {node.SourceFile}: {id} prints \"{text}\" in size "
                    + $"{label.MinFontSize:0.#}");
        }
    }
}

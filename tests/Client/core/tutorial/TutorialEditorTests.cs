/*
 * Operates the tutorial editor like a user, through taps and typed text, and checks the scripts
 * that it saves and loads. The constructor builds the editor's screen and copies the script of
 * each Saved event to savedScript. Load goes the other way: it writes a script to a temporary
 * file, lets the editor read it and returns the message on the screen. Parse and Read then show
 * whether the client understands the result.
 */
namespace Velmora.Client.Tests.Core;

public sealed class TutorialEditorTests : IDisposable
{
    readonly TestScene test = new();
    readonly TutorialEditorController editor;
    /// <summary>
    /// GetTempFileName creates a file at this path, while the scripts go to the same path with
    /// .json added. Dispose therefore deletes two files.
    /// </summary>
    readonly string file = Path.GetTempFileName();
    string savedScript = "";

    public TutorialEditorTests()
    {
        editor = test.Root.Add(test.App.Screens.Build("tutorialeditor")).Attach(new TutorialEditorController());
        editor.Saved += (_, script) => savedScript = script;
        test.Run(.1f);
    }

    public void Dispose()
    {
        test.Dispose();
        File.Delete(file);
        File.Delete(file + ".json");
    }

    /// <summary>
    /// Several steps contain widgets with the same id, so row counts the shown ones from the top,
    /// starting at 0. The order is determined anew for each tap and follows steps that have moved.
    /// </summary>
    void Tap(string id, int row = 0)
    {
        var buttons = test.Root.FindAll<Node>(id).Where(node => node.IsShown).OrderBy(node => node.Bounds.Y);
        test.App.Stage.Tap(buttons.ElementAt(row));
        test.Run(.3f);
    }

    /// <summary>
    /// The tap comes first because it gives the field the focus, and the text goes to whatever has
    /// the focus.
    /// </summary>
    void Type(string id, string text, int row = 0)
    {
        Tap(id, row);
        test.App.Stage.Focus!.OnTextTyped(text);
    }

    string Load(string script)
    {
        File.WriteAllText(file + ".json", script);
        editor.Load(file, sendLoadedEvent: false);
        test.Run(.3f);
        return test.Root.Find<Widget>("faultTxt").Text;
    }

    [Fact]
    public void Tutorial_editor_saves_scripts_that_the_client_can_read()
    {
        Tap("TutorialStepAddBtn");
        Tap("TutorialStepAddBtn");
        Type("TargetObjInput", "shop/buyBtn");
        Type("TextInput", "买 \"鱼\" \\ <b>");
        Tap("isClickable");
        Type("TextInput", "last", row: 1);
        // Moves the second step to the top. The shop step is then in row 1, where the next tap
        // finds it, though its other values were entered in row 0.
        Tap("upBtn", row: 1);
        Tap("isReplacingNextButton", row: 1);
        Tap("TutorialStepAddBtn");
        // Removes the step added just before, so two must remain in the script.
        Tap("TutorialStepDelBtn", row: 2);
        Tap("saveBtn");
        Assert.Equal("", Load(savedScript));
        Assert.Equal([new("", "last", false, false), new("shop/buyBtn", "买 \"鱼\" \\ <b>", true, true)],
            Tutorial.Read(file)!.tutorial_steps);
        // Loading a saved script and saving it unchanged must give the same text again.
        string before = savedScript;
        Tap("saveBtn");
        Assert.Equal(before, savedScript);
    }

    /// <summary>
    /// The cases are a missing property, a missing comma, an object without steps and a plain null.
    /// The first two also check that the message names the line.
    /// </summary>
    [Theory]
    [InlineData("{ \"tutorial_steps\": [\n"
        + " { \"target_obj\": \"\", \"isClickable\": false, \"isReplacingNextButton\": false } ] }",
        "line 2: JSON deserialization for type 'Velmora.Client.Core.TutorialStep' "
            + "was missing required properties including: 'text'")]
    [InlineData("{ \"tutorial_steps\": [\n { \"target_obj\": \"\" \"text\": \"\" } ] }", "line 2: '\"' is invalid")]
    [InlineData("{}", "'tutorial_steps'")]
    [InlineData("null", "no script")]
    public void Tutorial_editor_rejects_an_invalid_script_and_keeps_the_current_steps(string script, string reason)
    {
        Tap("TutorialStepAddBtn");
        Type("TextInput", "mine");
        string message = Load(script);
        Assert.Contains(file, message);
        Assert.Contains(reason, message);
        Assert.Throws<InvalidOperationException>(() => Tap("saveBtn"));           // the error message covers the button
        Tap("faultBtn");
        Tap("saveBtn");
        // The step typed before the failed load is still there and can be saved once the message
        // has been closed.
        Assert.Equal("mine", Assert.Single(Tutorial.Parse(savedScript).tutorial_steps).text);
    }
}

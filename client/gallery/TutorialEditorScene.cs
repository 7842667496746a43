using Velmora.Client.Match;

namespace Velmora.Client.Gallery;

/// <summary>The tutorial editor. It prints the scripts that are saved.</summary>
sealed class TutorialEditorScene : Scene
{
    protected override void OnCreate()
    {
        var screen = Root.Add(App.Screens.Build("tutorialeditor"));
        screen.Attach(new LevelLoader { Level = () => LocalMatch.CreateTutorial(App) });
        screen.Attach(new TutorialEditorController()).Saved += (_, script) => Console.WriteLine(script);
    }
}

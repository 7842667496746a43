using Velmora.Client.Match;

namespace Velmora.Client.Gallery;

/// <summary>The editor of lessons; what it saves is printed.</summary>
sealed class TutorialEditorScene : Scene
{
    protected override void OnCreate()
    {
        var screen = Root.Add(App.Screens.Build("tutorialeditor"));
        screen.Attach(new LevelLoader { Level = () => LocalMatch.Lesson(App) });
        screen.Attach(new TutorialEditorController()).Saved += (_, script) => Console.WriteLine(script);
    }
}

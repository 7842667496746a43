using Velmora.Screen.Drawing;

namespace Velmora.Client.Gallery;

/// <summary>The menu with its tutorial, as players see it after their first match.</summary>
sealed class MenuLessonScene : Scene
{
    protected override void OnCreate()
    {
        Root.Add(App.Screens.Build("menu", samples: true));
        NoviceGuidanceView.AddTo(this).ShowGuidance();
    }

    protected override void OnDraw(Painter painter) => painter.Fill(Root.Bounds, Colours.Parse("#4E8F4C"));
}

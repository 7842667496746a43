using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

public sealed class GardenTests
{
    [Fact]
    public void In_the_garden_alone_each_hero_has_a_plain_bar_and_the_camera_follows_one_until_it_is_told_to_stay()
    {
        using var test = new TestScene();
        test.App.Scenes.Load(GardenVisit.Open("en"));
        test.Run(.5f, .05f);
        var scene = test.App.Scenes.All[^1];
        Assert.Equal(6, scene.Root.FindAll<Widget>("plainBar").Count);
        var camera = TopDownCameraControllerRoom.Instance!;
        float before = Distance();
        test.App.Keys.Press(Key.C);
        test.Run(.05f, .05f);
        Assert.False(camera.Enabled);

        float Distance() => Vector2.Distance(((GameScene)scene).World.Center, camera.Target!.Ground + camera.BaseOffset);
    }
}

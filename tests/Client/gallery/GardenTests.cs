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
        var (camera, world) = (TopDownCameraControllerRoom.Instance!, ((GameScene)scene).World);
        world.Center = world.Inside(default);
        var start = world.Center;
        test.Run(.1f, .05f);
        Assert.NotEqual(start, world.Center);
        test.App.Keys.Down(Key.C);
        test.App.Update(.05f);
        var stays = world.Center;
        test.Run(.2f, .05f);
        Assert.Equal((stays, false), (world.Center, camera.Enabled));
    }
}

/*
 * Loads the garden scene, counts its health bars, then checks that the camera moves the world's
 * centre until C disables it.
 */
using Velmora.Client.Gallery;
using Velmora.Client.Match;

namespace Velmora.Client.Tests.Gallery;

public sealed class GardenTests
{
    [Fact]
    public void Garden_gallery_shows_health_bars_and_follows_a_hero_until_C_stops_the_camera()
    {
        using var test = new TestScene();
        test.App.Scenes.Load(GardenVisit.Open("en"));
        test.Run(.5f, .05f);
        var scene = test.App.Scenes.All[^1];
        Assert.Equal(6, scene.Root.FindAll<Widget>("plainBar").Count);
        var camera = TopDownCameraControllerRoom.Instance!;
        var world = ((GameScene)scene).World;
        // Puts the view at a known place first, as a camera that had already caught up might not
        // move any more.
        world.Center = world.ClampCenter(default);
        var start = world.Center;
        test.Run(.1f, .05f);
        Assert.NotEqual(start, world.Center);
        test.App.Keys.PressKey(Key.C);
        // Handles the key before the centre is read, so movement during this update doesn't count.
        test.App.Update(.05f);
        var stoppedCenter = world.Center;
        test.Run(.2f, .05f);
        Assert.Equal((stoppedCenter, false), (world.Center, camera.Enabled));
    }
}

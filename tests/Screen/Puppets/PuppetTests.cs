/*
 * Builds a small set of puppet art in a temporary folder and checks how it is found, posed, played
 * and coloured. The constructor writes a cat with its own attack clip, and a shared shadow and rig
 * with the clips that the cat doesn't define itself. ArtFiles finds and reads the drawings,
 * PuppetFiles combines them with clips, and SpriteClipPlayer moves through a clip over time. Tests
 * that need art of a hero or a skin copy the cat's files to other names and create their own
 * ArtFiles.
 */
using Velmora.Screen.Pictures;
using Velmora.Screen.Puppets;

namespace Velmora.Screen.Tests.Puppets;

public sealed class PuppetTests : IDisposable
{
    /// <summary>
    /// Each test gets a folder of its own, so files that it adds and the cache that it fills can't
    /// affect another test.
    /// </summary>
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory();
    readonly PuppetFiles files;

    public PuppetTests()
    {
        var art = folder.FullName;
        Directory.CreateDirectory(Path.Combine(art, "puppets"));
        void Write(string name, string text) => File.WriteAllText(Path.Combine(art, "puppets", name), text);
        // The tag is left open so that each drawing can add attributes, such as the ground point,
        // before it closes the tag.
        const string svg =
            "<svg xmlns=\"http://www.w3.org/2000/svg\" viewBox=\"0 0 100 100\" width=\"100\" height=\"100\"";
        // The body covers the middle of the picture, which GetMiddleColour depends on. The hidden
        // groups appear only when a clip shows them.
        Write("cat.svg", $"""
            {svg} data-ground="50 90"><defs/>
            <g id="body" data-pivot="50 50"><rect x="40" y="40" width="20" height="20" fill="#3C93FF"/></g>
            <g id="head" data-pivot="50 40"><rect x="40" y="20" width="20" height="20" fill="#FFFFFF"/></g>
            <g id="face"><rect x="45" y="25" width="10" height="5"/></g>
            <g id="face_happy" display="none"><rect x="45" y="25" width="10" height="5"/></g>
            <g id="mark" display="none"><rect x="0" y="0" width="5" height="5"/></g></svg>
            """);
        Write("shared.svg", $"""
            {svg}>
            <g id="shadow" data-pivot="50 90" data-plane="ground"><rect x="40" y="85" width="20" height="10"/></g></svg>
            """);
        // The face follows the head and the head follows the body, while the shadow has no parent
        // and stays on the ground. At 10 frames per second, walking moves the body by one unit per
        // frame.
        Write("rig.json", """
            { "fps": 10, "parents": { "shadow": "", "head": "body", "face": "head" }, "clips": {
              "idle": { "frames": 10, "loop": true, "tracks": {} },
              "walk": { "frames": 10, "loop": true, "tracks": {
                "body": [ { "f": 0, "x": 0 }, { "f": 10, "x": 10, "e": "lin" } ] } } } }
            """);
        // The attack doesn't loop and takes .4 seconds. Its tracks cover one case each: moving and
        // fading, turning, showing a hidden part behind the others, and swapping the face at frame
        // 2.
        Write("cat.json", """
            { "fps": 10, "clips": { "attack": { "frames": 4, "tracks": {
              "body": [ { "f": 0, "x": 0, "a": 1 }, { "f": 4, "x": 40, "a": 0.5, "e": "lin" } ],
              "head": [ { "f": 0, "r": 90 } ],
              "mark": [ { "f": 0, "a": 1, "z": -5 } ],
              "face": [ { "f": 0, "v": "face" }, { "f": 2, "v": "face_happy" } ] } } } }
            """);
        files = new(new ArtFiles(art, Path.Combine(art, "cache")));
    }

    public void Dispose() => folder.Delete(true);

    [Fact]
    public void Art_of_a_single_hero_is_found_in_the_folder_of_that_hero()
    {
        // Files in a hero's folder have short names, and the folder supplies the rest: look_1 of
        // tom is found as puppets/tom_1 and icon_2 as icons/tom_2. Effects keep their name without
        // the hero's.
        var heroes = Path.Combine(folder.FullName, "heroes");
        Directory.CreateDirectory(Path.Combine(heroes, "tom", "fx"));
        foreach (var file in (string[])["look_1.svg", "icon_2.svg", "fx/nut.svg"])
            File.Copy(Path.Combine(folder.FullName, "puppets", "cat.svg"), Path.Combine(heroes, "tom", file));
        File.Copy(Path.Combine(folder.FullName, "puppets", "cat.json"), Path.Combine(heroes, "tom", "fx", "nut.json"));
        var art = new ArtFiles(folder.FullName, Path.Combine(folder.FullName, "cache"), heroes);
        Assert.All(["puppets/tom_1", "icons/tom_2", "fx/nut", "puppets/cat"],
            name => Assert.True(art.Exists(name), name));
        // The clips of an effect are read from the JSON file beside its drawing.
        Assert.True(new PuppetFiles(art).Get("fx/nut").HasClip("attack"));
    }

    [Fact]
    public void Puppet_parts_follow_their_parents_and_the_clip()
    {
        var pose = files.Get("puppets/cat").GetPose("attack");
        var parts = pose.PlaceParts(2).ToArray();
        // The order is the one for drawing, from back to front. The mark comes before the body
        // because of its z of -5, and is visible although its group is hidden in the drawing.
        Assert.Equal(["shadow", "mark", "body", "head", "face_happy"], parts.Select(p => p.Part.Id));
        // Halfway through the clip the body has faded from 1 to .75, and the head inherits that.
        Assert.Equal(.75f, parts[3].Alpha);
        // The head has turned by 90 degrees about its own joint, and moved by 20 with the body. Positions are relative
        // to the ground point.
        var top = Vector2.Transform(new(50, 20), parts[3].Transform);
        // The point is 20 above the joint (50, 40). The turn takes it to (70, 40), the body's move
        // to (90, 40), and subtracting the ground point (50, 90) gives (40, -50).
        Assert.Equal((40, -50), (MathF.Round(top.X), MathF.Round(top.Y)));
        // Frame 1 is before the swap at frame 2, so the normal face is still the last part.
        Assert.Equal("face", pose.PlaceParts(1)[^1].Part.Id);
    }

    [Fact]
    public void Clip_player_loops_ends_pauses_and_reports_each_frame()
    {
        var clipPlayer = new SpriteClipPlayer(files.Get("puppets/cat"));
        var frames = new List<int>();
        int endCount = 0;
        clipPlayer.FrameChanged += frames.Add;
        clipPlayer.Ended += () => endCount++;
        // An unknown clip is reported by the result and not by an exception.
        Assert.False(clipPlayer.Play("dance"));
        Assert.True(clipPlayer.Play("attack", firstFrame: 1));
        clipPlayer.Update(.1f);
        clipPlayer.IsPaused = true;
        // Five seconds would end the clip several times over if the pause didn't hold it.
        clipPlayer.Update(5);
        clipPlayer.IsPaused = false;
        clipPlayer.Rate = 2;
        // At double speed each update is one frame. The clip goes from 2 to 3 and ends at 4; the
        // updates after that must not raise Ended again.
        for (int i = 0; i < 5; i++) clipPlayer.Update(.05f);
        Assert.Equal([2, 3], frames);
        Assert.Equal((1, true, "attack"), (endCount, clipPlayer.IsEnded, clipPlayer.ClipName));

        clipPlayer.Rate = 1;
        clipPlayer.Play("walk", firstFrame: 9);
        clipPlayer.Update(.25f);
        // .25 seconds are 2.5 frames, so the clip goes from 9 to 11.5 and wraps around to 1.5.
        Assert.Equal((1, false), ((int)clipPlayer.Frame, clipPlayer.IsEnded));
    }

    [Fact]
    public void Figure_moves_smoothly_from_its_last_pose_into_the_next_clip()
    {
        var clipPlayer = new SpriteClipPlayer(files.Get("puppets/cat"), "walk");
        clipPlayer.Update(.7f);
        var lastPose = clipPlayer.GetBounds();
        clipPlayer.Play("attack");
        // The new clip starts from the pose that is on the screen, so there is no jump at the
        // moment of the change.
        Assert.Equal(lastPose, clipPlayer.GetBounds());
        clipPlayer.IsPaused = true;                                       // a stunned figure doesn't stop halfway
        // The pause stops the frames of the clip but not the transition. After .03 seconds the
        // figure is between both poses, and after .13 it has arrived at the first frame of the
        // attack, where the pause holds it.
        clipPlayer.Update(.03f);
        Assert.NotEqual(lastPose, clipPlayer.GetBounds());
        Assert.NotEqual(clipPlayer.Puppet.GetBounds("attack"), clipPlayer.GetBounds());
        clipPlayer.Update(.1f);
        Assert.Equal(clipPlayer.Puppet.GetBounds("attack"), clipPlayer.GetBounds());

        clipPlayer.Play("idle");
        // Has to be called before Play, which otherwise would start a transition from the old
        // pose.
        clipPlayer.ForgetPose();                                          // the figure appears somewhere else
        clipPlayer.Play("walk");
        Assert.Equal(clipPlayer.Puppet.GetBounds("walk"), clipPlayer.GetBounds());
    }

    [Fact]
    public void Effects_of_a_hero_have_the_colours_of_the_skin()
    {
        string fx = Directory.CreateDirectory(Path.Combine(folder.FullName, "heroes", "tom", "fx")).FullName;
        File.Copy(Path.Combine(folder.FullName, "puppets", "cat.svg"), Path.Combine(fx, "ball.svg"));
        File.Copy(Path.Combine(folder.FullName, "puppets", "cat.json"), Path.Combine(fx, "ball.json"));
        File.WriteAllText(Path.Combine(fx, "skin_1.json"),
            """{ "effects": ["ball"], "colours": { "#3C93FF": "#00FF00" } }""");
        var art = new ArtFiles(folder.FullName, Path.Combine(folder.FullName, "cache"),
            Path.Combine(folder.FullName, "heroes"));
        // No drawing named ball_1 exists. The name is valid because skin 1 lists the effect, and
        // ball_2 isn't because there is no second skin.
        Assert.Equal((true, false), (art.Exists("fx/ball_1"), art.Exists("fx/ball_2")));
        Assert.True(new PuppetFiles(art).Get("fx/ball_1").HasClip("attack"));
        Assert.Equal("#ff3c93ff", GetMiddleColour(art.ReadParts("fx/ball").Parts[0]));
        // The skin's table replaces the blue of the drawing with green, while the plain effect
        // above keeps its blue.
        Assert.Equal("#ff00ff00", GetMiddleColour(art.ReadParts("fx/ball_1").Parts[0]));
    }

    /// <summary>
    /// Draws a single part and returns its colour at (50, 50) as #aarrggbb in lower case. The part
    /// has to cover that point, as the cat's body does.
    /// </summary>
    static string GetMiddleColour(ArtworkPart part)
    {
        using var bitmap = new SkiaSharp.SKBitmap(100, 100);
        using var canvas = new SkiaSharp.SKCanvas(bitmap);
        canvas.DrawPicture(part.Picture);
        return bitmap.GetPixel(50, 50).ToString();
    }

    [Fact]
    public void Skin_has_the_clips_of_its_hero_and_opponents_have_other_colours()
    {
        File.Copy(Path.Combine(folder.FullName, "puppets", "cat.svg"),
            Path.Combine(folder.FullName, "puppets", "cat_1.svg"));
        // The skin has a drawing but no clip file of its own, so the attack must come from the
        // file of the cat.
        Assert.True(files.Get("puppets/cat_1").HasClip("attack"));
        for (int start = 0; start < 2; start++)                           // first parsed, then read from the cache
        {
            // A new instance has nothing in memory, so the second round depends on the cache
            // folder that both rounds share. Both colourings are read each time, so they must not
            // be mixed up there.
            var art = new ArtFiles(folder.FullName, Path.Combine(folder.FullName, "cache"));
            Assert.Equal("#ff3c93ff", GetMiddleColour(art.ReadParts("puppets/cat").Parts[0]));
            Assert.Equal("#ffff5a48", GetMiddleColour(art.ReadParts("puppets/cat", forOpponents: true).Parts[0]));
        }
    }
}

/*
 * Checks how a hero's maximum health changes its drawn size, and whether poses fit into the
 * separate picture of a figure. The tests that need a grown hero write the health straight into
 * the simulation's frame and let the match run for .1 s before they measure the view. The last
 * test only reads the bounds stored in the puppets and plays nothing.
 */
using Velmora.Client.Match;
using Velmora.Sim;

namespace Velmora.Client.Tests.Match;

public sealed class HeroSizeTests
{
    [Fact]
    public void Growing_hero_is_drawn_larger_but_very_large_heroes_grow_half_as_fast()
    {
        using var match = new TestMatch("shidun");
        // Divides by .3 so that 1 is the size before health adds to it.
        float GetSize() => match.View(match.Me).LookScale / .3f;
        // The cast comes before the division, so only full hundreds count: 2350 would give 23 and
        // an expected size of 1.23.
        int healthHundreds = (int)match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue / 100;
        Assert.Equal(1 + healthHundreds * .01f, GetSize(), .01f);
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue = 17000;
        match.Run(.1f);
        Assert.Equal(2.85f, GetSize(), .01f);
    }

    [Fact]
    public void Heroes_that_have_grown_fit_into_their_separate_pictures()
    {
        foreach (string hero in (string[])["shidun", "rongrong"])
        {
            using var match = new TestMatch(hero);
            var view = match.View(match.Me);
            float size = EntityView.GetFigureSize(view.World);
            match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.MaxValue = 17000;
            match.Frame.Get<CharacterData>(match.Me).IsSecondForm = hero == "rongrong";
            match.Run(.1f);
            // The lower limit makes sure that the hero has really grown, as the clips below would
            // otherwise prove little.
            Assert.InRange(view.LookScale, EntityView.HeroScale * 1.5f, 1);
            foreach (string clip in view.ClipPlayer!.Puppet.ClipNames)
            {
                // Each clip is measured once, .1 s after its start, and not in all its frames.
                view.ClipPlayer.Play(clip);
                match.Run(.1f);
                var area = view.PlaceInFigure().Area;
                Assert.True(area is { X: >= -1, Y: >= -1 } && area.Right <= size + 1 && area.Bottom <= size + 1,
                    $"{hero} {clip}: {area}");
            }
        }
    }

    /// <summary>Larger poses are drawn smaller and stretched, which blurs them.</summary>
    [Fact]
    public void Every_pose_of_every_hero_fits_into_its_separate_picture()
    {
        const float size = EntityView.MaxFigureSize;
        using var match = new TestMatch();
        // The set keeps one entry per clip, however many of its frames are too large, and its
        // order makes the comparison below stable.
        var tooLargePoses = new SortedSet<string>();
        foreach (string hero in GameData.Heroes.Select(static hero => hero.Folder))
        {
            var look = match.App.PuppetFiles.Get("puppets/" + hero);
            foreach (string clip in look.ClipNames)
                for (int frame = 0; frame < look.FindClip(clip)!.FrameCount; frame++)
                    if (look.GetBounds(clip, frame) is { Width: > size } or { Height: > size })
                        tooLargePoses.Add($"{hero} {clip}");
        }
        // Fluff grows far beyond its usual size in this clip.
        Assert.Equal(["rongrong skill_3_start"], tooLargePoses);
    }
}

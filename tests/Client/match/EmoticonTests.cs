/*
 * Shows emoticons for heroes in a test match and checks the order of their clips, their end, and
 * that fog hides one without stopping it. The tests reach the emoticon through Cat, which searches
 * the world's children anew at each use and gives null when there is none.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class EmoticonTests : IDisposable
{
    readonly TestMatch match = new();

    public void Dispose() => match.Dispose();

    EntityView? Cat => match.Scene.World.Children.OfType<EntityView>()
        .FirstOrDefault(v => v.GetComponent<EmoticonCat>() != null);

    [Fact]
    public void Emoticon_plays_twice_and_disappears()
    {
        foreach (int unknownId in (int[])[99, -1, 90002]) EmoticonCat.Show(match.Me, unknownId);
        Assert.Null(Cat);
        EmoticonCat.Show(match.Me, 102);
        var clips = new List<string>();
        for (int i = 0; i < 600 && Cat is { } cat; i++)
        {
            // Adds a name only when it differs from the last one, so the list holds the order of
            // clips and not one entry per step.
            if (clips.Count == 0 || clips[^1] != cat.ClipPlayer!.ClipName) clips.Add(cat.ClipPlayer!.ClipName);
            match.Run(1 / 60f);
        }
        Assert.Equal(["idle", "cheers", "idle", "cheers"], clips);
        Assert.Null(Cat);
    }

    [Fact]
    public void Emoticon_continues_to_play_while_fog_hides_its_hero()
    {
        EmoticonCat.Show(match.Opponent, 2);
        TestScene.RunUntil(match.App, () => !match.App.Tweens.IsRunning(Cat!.GetComponent<EmoticonCat>()!),
            () => match.Run(1 / 60f));
        for (int i = 0; i < 39; i++) match.Run(1 / 60f);
        Assert.Equal((0f, "cheers"), (Cat!.LookAlpha, Cat.ClipPlayer!.ClipName));
        // Puts the opponent three units beside the local hero, where the fog no longer hides it.
        match.Frame.Get<Transform2D>(match.Opponent).Position = match.Frame.Get<Transform2D>(match.Me).Position
            + new FpVec2(3, 0);
        match.Frame.Get<CharacterData>(match.Opponent).ForceTeleport();
        match.Run(1 / 60f);
        Assert.Equal((1f, "cheers"), (Cat.LookAlpha, Cat.ClipPlayer.ClipName));
        Assert.InRange(Cat.ClipPlayer.Frame, 11.5f, 12.6f);
    }
}

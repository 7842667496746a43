/*
 * Checks that the drawn world of a match follows its simulation: camera, fog, gates, colours, and
 * the places and drawing order of units. Most tests write directly into the components of
 * match.Frame, let match.Run pass some time so that the views catch up, and then read the views or
 * the world. Others set a view's Ground themselves and ask it at once, without a run in between
 * that could move it again. FindUnit picks a unit out of the frame, and Place moves a hero.
 */
using Velmora.Client.Match;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Tests.Match;

public sealed class WorldTests : IDisposable
{
    /// <summary>
    /// xUnit creates the class anew for each test case, so each one starts with a fresh match and
    /// disposes of it afterwards.
    /// </summary>
    readonly TestMatch match = new();

    public void Dispose() => match.Dispose();

    /// <summary>
    /// Returns the first unit that meets the condition, or None. The test of the minions uses None
    /// to go on waiting; other callers count on finding one.
    /// </summary>
    EntityRef FindUnit(Func<CharacterData, bool> condition)
    {
        foreach (var unit in match.Frame.With<CharacterData>())
            if (condition(match.Frame.Get<CharacterData>(unit))) return unit;
        return EntityRef.None;
    }

    [Fact]
    public void Camera_moves_as_far_as_the_player_swipes()
    {
        var world = match.Scene.World;
        var stage = match.App.Stage;
        match.Run(1);
        var swipeStart = match.Scene.Root.Find("cameraCornerMove").Bounds.Middle;
        float start = world.Center.X;
        // Bounds are in units of the stage but pointers arrive in pixels, hence the factor here
        // and in the moves below.
        stage.HandlePointer(1, TouchPhase.Down, swipeStart * stage.PixelsPerUnit);
        match.Run(.1f);
        stage.HandlePointer(1, TouchPhase.Move, (swipeStart + new Vector2(100, 0)) * stage.PixelsPerUnit);
        match.Run(1);
        Assert.InRange(world.Center.X - start, 10, 40);
        stage.HandlePointer(1, TouchPhase.Move, (swipeStart + new Vector2(500, 0)) * stage.PixelsPerUnit);
        match.Run(1);
        // This is the camera's X itself, not the distance from the start as in the check before.
        Assert.True(world.Center.X > 50);
        stage.HandlePointer(1, TouchPhase.Up, swipeStart * stage.PixelsPerUnit);
    }

    [Fact]
    public void Fountains_stay_in_sight_when_the_match_ends()
    {
        // Copied into an array before the end, so the check afterwards looks at the same views
        // even if the world has dropped them.
        var fountains = match.Scene.World.Children.OfType<FlatView>().ToArray();
        // Assert.All passes on an empty list, so the number is checked first.
        Assert.Equal(2, fountains.Length);
        match.Frame.Signals.GameEnded(victoriousTeam: 0);
        match.Run(.5f);
        Assert.All(fountains, static fountain => Assert.False(fountain.IsDestroyed));
    }

    [Fact]
    public void Open_gates_disappear_in_the_hedge()
    {
        match.Run(.1f);
        // Sets the clock to the moment of opening instead of playing up to it. The seconds that
        // follow give the picture time to fade.
        match.Frame.Global.GameTime = match.Frame.LanePaths.OpenSecretTime;
        match.Run(3);
        // Only gates of type Secret must reach an alpha of 0; other passages stay at 1.
        foreach (var gate in match.Frame.With<MovablePassage>())
            Assert.Equal(match.Frame.Get<MovablePassage>(gate).Type == MovableType.Secret ? 0 : 1,
                match.View(gate).ClipPlayer!.Alpha);
    }

    /// <summary>After a misprediction, the reference of a unit may belong to another unit.</summary>
    [Fact]
    public void Minion_has_the_colour_of_its_team_after_a_misprediction()
    {
        EntityRef minion = default;
        // The condition also stores what it has found, so minion is set as soon as the wait ends.
        match.RunUntil(() => !(minion = FindUnit(static unit => unit.Type == UnitType.Minion)).IsNone);
        for (int i = 0; i < 2; i++)
        {
            match.Run(.1f);
            // A ref into the frame, so the change of team below reaches the simulation and not a
            // copy.
            ref var unit = ref match.Frame.Get<CharacterData>(minion);
            Assert.Equal(unit.TeamID == 1, match.View(minion).ClipPlayer!.Puppet.Name.EndsWith('!'));
            // Turns 0 into 1 and 1 into 0 under the same reference. The next round then expects
            // the view to have changed its puppet, whose name ends in an exclamation mark for team
            // 1 only.
            unit.TeamID = 1 - unit.TeamID;
        }
    }

    [Fact]
    public void Fog_hides_opponents_but_not_buildings()
    {
        match.Run(.5f);
        EntityView tower = match.View(FindUnit(unit => unit is { Type: UnitType.Tower, TeamID: 1 }));
        EntityView hero = match.View(match.Opponent);
        // A tower in the fog loses its look but keeps its body, while a hero loses both.
        Assert.Equal((0, 1), (tower.LookAlpha, tower.BodyAlpha));
        Assert.Equal((0, 0), (hero.LookAlpha, hero.BodyAlpha));
    }

    [Theory]
    [InlineData(1920, 1080)]
    [InlineData(1024, 768)]
    [InlineData(2400, 1000)]
    [InlineData(700, 1200)]
    public void Camera_stays_inside_the_map_in_windows_of_any_shape(int width, int height)
    {
        match.App.Stage.Resize(width, height);
        match.Run(6);
        var world = match.Scene.World;
        var camera = TopDownCameraController.Instance!;
        // Pulls towards the lower left corner first and then towards the upper right, which tests
        // all four borders.
        foreach (var (x, y) in ((float, float)[])[(-1, -1), (1, 1)])
        {
            camera.StartMoveCamera(0, 0, false);
            camera.StartMoveCamera(x, y, false);
            match.Run(1);
            // Y runs downwards on the screen and upwards on the ground, so the lower left corner
            // of the window gives the smallest ground coordinates and the upper right the largest.
            var start = world.ToGround(new(0, world.LocalSize.Y));
            var end = world.ToGround(new(world.LocalSize.X, 0));
            // The borders are allowed an error of .01. Start and end are checked together, so a
            // view that is larger than the map fails too.
            Assert.InRange(start.X, GameData.Map.Left - .01f, end.X);
            Assert.InRange(start.Y, GameData.Map.Bottom - .01f, end.Y);
            Assert.InRange(end.X, start.X, GameData.Map.Right + .01f);
            Assert.InRange(end.Y, start.Y, GameData.Map.Top + .01f);
            camera.StopMoveCamera(false);
        }
    }

    /// <summary>Both heroes stand in the middle of their lanes, or at the outer edges.</summary>
    [Theory]
    [InlineData(0, 10)]
    [InlineData(10, 0)]
    [InlineData(-1.5, 11.5)]
    [InlineData(11.5, -1.5)]
    [InlineData(0, 10, 2520)]
    [InlineData(10, 0, 2520)]
    [InlineData(0, 10, 3840)]
    [InlineData(10, 0, 3840)]
    public void Camera_keeps_fighters_on_the_other_lane_in_view(double ownY, double opponentY, int width = 1920)
    {
        match.App.Stage.Resize(width, 1080);
        // Added to the X of -31, these put the opponent at -42, -35, -30, -27 and -20, on both
        // sides of the local hero.
        foreach (double distance in (double[])[-11, -4, 1, 4, 11])
        {
            Place(match.Me, new(-31, (Fp)ownY));
            Place(match.Opponent, new((Fp)(-31 + distance), (Fp)opponentY));
            match.Run(2);
            var opponent = (CharacterEntityView)match.View(match.Opponent);
            var me = (CharacterEntityView)match.View(match.Me);
            var root = match.Scene.Root;
            string[] prompts = ["KillMessage", "hangUpPrompt", "initiate"];
            // The prompts normally appear only on occasion. Their parents must be made visible as
            // well, because a hidden parent would keep them hidden.
            foreach (string id in prompts)
                for (Node? part = root.Find(id); part != null; part = part.Parent) part.Visible = true;
            // Places the prompts that have just been shown, so that their bounds can be compared
            // without another frame.
            match.App.Stage.UpdateLayout();
            // A prompt without a size would cover nothing and pass, so empty bounds count as a
            // failure.
            foreach (string id in prompts)
                Assert.True(root.Find(id).Bounds is { IsEmpty: false } place && place.Intersect(me.Face).IsEmpty,
                    $"{id} covers the local hero's face");
            Assert.True(root.Find("KillMessage").Bounds.Intersect(opponent.Face).IsEmpty,
                $"the announcement covers {opponent.Face}");
            // Hidden again so that they don't stand in the way at the next distance.
            foreach (string id in prompts) root.Find(id).Visible = false;
            Assert.True(new Box(default, match.Scene.World.LocalSize).Contains(opponent.Face.Position)
                && opponent.Face.Bottom < 1080, $"{opponent.Face}");
            string[] controls =
            [
                "minimap", "miniHeroItems", "own", "shopBtn", "attackSignal", "defendSignal", "gatherSignal",
                "UiSkill0", "UiSkill1", "UiSkill2"
            ];
            // The negative amount enlarges the box by 40 percent of the face's height: a face 100
            // high gains 40.
            var head = opponent.Face.Shrink(0, -opponent.Face.Height * .4f, 0, 0);
            Assert.True(root.Find("top").Bounds.Intersect(head).IsEmpty, $"the band covers {head}");
            foreach (string id in controls)
            {
                // The picture of a skill fades, but the seconds of its cooldown stay.
                var part = match.Scene.Root.Find(id).FindOrNull("button") ?? match.Scene.Root.Find(id);
                // A control may lie over the face only if it is hidden or has faded to less than
                // half.
                Assert.True(part is { IsShown: false } or { Alpha: < .5f }
                    || part.Bounds.Intersect(opponent.Face).IsEmpty,
                    $"{id} covers {opponent.Face}");
            }
        }
    }

    [Fact]
    public void Camera_shows_a_nearby_fight_while_the_players_hero_is_dead()
    {
        var teamMate = match.Heroes.First(hero => hero != match.Me && match.Frame.Get<CharacterData>(hero).TeamID == 0);
        match.Run(1);
        match.Frame.Get<CharacterData>(match.Me).BaseStats.Health.Value = 0;
        // Well above the 5.5 seconds that the test still runs.
        match.Frame.Get<CharacterData>(match.Me).Cooldown = 20;
        Place(teamMate, new(-39, 8));
        Place(match.Opponent, new(-36, 8));
        match.Run(1);
        Assert.InRange(match.Scene.World.Center.X, -51, -49);              // the hero's own death is shown first
        match.Run(3);
        // Between the team mate at -39 and the opponent at -36, so the camera has moved on to
        // their fight.
        Assert.InRange(match.Scene.World.Center.X, -39, -36);
        var camera = TopDownCameraController.Instance!;
        camera.StartMoveCamera(0, 0, true);
        camera.StartMoveCamera(.3f, 0, true);
        match.Run(.5f);
        camera.StopMoveCamera(true);
        match.Run(1);
        // These bounds lie 2 to 6 to the right of the hero's own place near -50. Moving the camera
        // by hand has therefore taken it away from the fight, and it doesn't go back there in the
        // second after the release.
        Assert.InRange(match.Scene.World.Center.X, -48, -44);
    }

    /// <summary>
    /// Writes to the frame only. The match has to run before the views and the camera show the new
    /// place.
    /// </summary>
    void Place(EntityRef hero, FpVec2 position)
    {
        match.Frame.Get<Transform2D>(hero).Position = position;
        match.Frame.Get<CharacterData>(hero).ForceTeleport();
    }

    [Fact]
    public void Minions_in_the_same_spot_are_drawn_apart()
    {
        var minions = new List<EntityRef>();
        while (minions.Count < 2)
        {
            match.Run(1);
            // Collected anew each second, so both minions are taken from the same frame and none
            // is left over from an earlier one.
            minions.Clear();
            foreach (var unit in match.Frame.With<CharacterData>())
                if (match.Frame.Get<CharacterData>(unit) is { Type: UnitType.Minion, TeamID: 0 }) minions.Add(unit);
        }
        var (firstMinion, secondMinion) = (minions[0], minions[1]);
        for (int i = 0; i < 60; i++)
        {
            // Written again before each of the 60 frames, because the simulation may move the two
            // apart in between.
            match.Frame.Get<Transform2D>(secondMinion).Position = match.Frame.Get<Transform2D>(firstMinion).Position;
            match.Run(1 / 60f);
        }
        // The simulated distance was set to zero before each frame, so this gap comes from the
        // drawing.
        Assert.InRange(Vector2.Distance(match.View(firstMinion).Ground, match.View(secondMinion).Ground), .7f, 1.2f);
    }

    [Fact]
    public void Opponent_in_the_same_spot_is_drawn_where_the_local_hero_faces()
    {
        var position = match.Frame.Get<Transform2D>(match.Me).Position;
        foreach (bool faceRight in (bool[])[true, false])
        {
            match.Frame.Get<KCC>(match.Me).FaceRight = faceRight;
            for (int i = 0; i < 60; i++)
            {
                match.Frame.Get<Transform2D>(match.Opponent).Position = position;
                match.Run(1 / 60f);
            }
            var heroPosition = match.View(match.Me).Ground;
            var opponentPosition = match.View(match.Opponent).Ground;
            // Only the opponent is shifted; the local hero is drawn where it stands.
            Assert.Equal(-50, heroPosition.X, .01f);
            // The factor turns the distance into the direction of the face. If the hero faces left
            // and the opponent is drawn at -51.6, then -1.6 times -1 gives 1.6, which is in range.
            Assert.InRange((opponentPosition.X - heroPosition.X) * (faceRight ? 1 : -1), 1.4f, 1.8f);
        }
    }

    [Fact]
    public void Building_only_hides_heroes_that_stand_behind_it()
    {
        match.Run(1);
        var palace = (CharacterEntityView)match.View(FindUnit(unit => unit is { Type: UnitType.Base, TeamID: 0 }));
        var hero = (CharacterEntityView)match.View(match.Me);
        (Vector2, bool)[] cases = [(new(0, 2), true), (new(0, -2), false), (new(6, 2), false)];
        // A larger Y is further back: 2 above the palace is behind it, 2 below is in front, and 6
        // to the side is clear of it.
        foreach (var (offset, isHidden) in cases)
        {
            hero.Ground = palace.Ground + offset;
            Assert.Equal(isHidden, hero.IsHiddenBy(palace));
        }
    }

    [Fact]
    public void Local_hero_is_drawn_in_front_of_heroes_that_would_cover_it()
    {
        var hero = (CharacterEntityView)match.View(match.Me);
        var opponent = match.View(match.Opponent);
        // The fog leaves an opponent with a look of 0 at the start, so it is made visible here by
        // hand.
        opponent.LookAlpha = 1;
        (Vector2, bool)[] cases =
            [(new(0, -.4f), true), (new(0, .4f), true), (default, true), (new(5, -.4f), false)];
        foreach (var (offset, isInFront) in cases)
        {
            opponent.Ground = hero.Ground + offset;
            hero.AdjustSorting([opponent, hero]);
            // The smaller SortingY is in front. An opponent slightly nearer, at -.4, would
            // normally cover the hero, so the hero is moved forward; 5 to the side there is no
            // overlap and the normal order stays.
            Assert.Equal(isInFront, hero.SortingY < opponent.SortingY);
            opponent.Ground = hero.Ground;
        }
    }
}

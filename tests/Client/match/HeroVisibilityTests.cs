using System.Collections.Concurrent;
using SkiaSharp;
using Velmora.Client.Match;
using Velmora.Screen.Pictures;
using Velmora.Screen.Storage;
using Velmora.Sim;
using Xunit.Abstractions;

namespace Velmora.Client.Tests.Match;

/// <summary>
/// Players recognise heroes by their faces, and read their health from the bar above. During fights, no other body or
/// bar may cover a face, and the bar nearest to a face must belong to that hero. The local hero's bar is an exception,
/// because it never moves.
/// </summary>
public sealed class HeroVisibilityTests(ITestOutputHelper output) : IDisposable
{
    /// <summary>
    /// Seconds of play after which all six heroes have begun to fight, and seconds for which they are watched.
    /// </summary>
    const int Begun = 240, Watched = 180;

    /// <summary>
    /// Rendered frames between two checks, the number of heroes that make a fight, and sample points along each side of
    /// a face's part.
    /// </summary>
    const int Pause = 15, Crowd = 4, Grain = 8;

    /// <summary>Half the width of a health bar, in canvas units.</summary>
    const float HalfBar = 75;

    static readonly ConcurrentDictionary<ArtworkPart, SKBitmap> shapes = new();
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    /// <summary>
    /// In the second match, a hero grows to nearly twice its size. VELMORA_MATCHES selects other matches, such as 1-16.
    /// </summary>
    [Fact, Trait("Long", "")]
    public void Fights_leave_the_faces_and_health_bars_of_all_heroes_visible()
    {
        string matches = Environment.GetEnvironmentVariable("VELMORA_MATCHES") ?? "7-8";
        int[] range = [.. matches.Split('-').Select(int.Parse)];
        List<string> covered = [], barred = [];
        int strangers = 0, far = 0;
        int looks = 0;
        for (int seed = range[0]; seed <= range[1]; seed++)
        {
            using var app = new App(new Preferences(Path.Combine(folder.FullName, "preferences.json")),
                silent: true) { Texts = { Language = "zh-CN" } };
            LocalizationUtil.Use(app.Texts);
            var scene = LocalMatch.CreateScene(null, MatchModeType.AIMatching, 0, seed, played: Begun);
            app.Scenes.Load(scene);
            for (int i = 1; i <= Watched * 60 && MatchSimulation.Verified!.Global.Status == GamePlayStatus.Game; i++)
            {
                app.Update(1 / 60f);
                if (i % Pause != 0) continue;
                List<EntityView> crowd = [.. scene.World.Children.OfType<CharacterEntityView>()
                    .Where(static unit => unit.Visible)];
                foreach (CharacterEntityView unit in crowd) unit.FindPlace(crowd);
                CharacterEntityView[] heroes = [.. crowd.Cast<CharacterEntityView>().Where(IsInSight)];
                if (heroes.Length < Crowd) continue;
                looks += heroes.Length;
                far += heroes.Count(static hero => hero.BarRoom.Length() > HalfBar);
                strangers += heroes.Count(hero => heroes.MinBy(other => FromHead(hero, other)) != hero);
                foreach (var hero in heroes)
                {
                    string moment = $"{seed}: {hero.ClipPlayer!.Puppet.Name} after {Begun + i / 60} s";
                    if (Covered(hero, crowd) > .5f) covered.Add(moment);
                    if (heroes.Any(other => other != hero && IsBarOver(hero.Face, other))) barred.Add(moment);
                }
            }
        }
        output.WriteLine($"of {looks} faces, {covered.Count} are covered by bodies and {barred.Count} by bars, "
            + $"{strangers} have another bar nearer than their own, and {far} have their own too far away");
        output.WriteLine(string.Join('\n', [.. covered, "", .. barred]));
        Assert.InRange(looks, 1000, int.MaxValue);
        Assert.InRange(covered.Count / (double)looks, 0, .015);
        Assert.InRange(barred.Count / (double)looks, 0, .003);
        Assert.InRange(strangers / (double)looks, 0, .02);
        Assert.InRange(far / (double)looks, 0, .015);  // just below the map and the clock, bars have no room
    }

    static bool IsInSight(CharacterEntityView unit) =>
        unit.Type == UnitType.Hero && IsSolid(unit)
            && new Box(default, unit.World.LocalSize).Contains(unit.World.ToCanvas(unit.Ground));

    static bool IsSolid(EntityView unit) => unit is CharacterEntityView
    {
        LookAlpha: > .6f, ClipPlayer.Alpha: > .6f, IsInside: false, IsBodyHidden: false, HasFallen: false
    };

    static bool IsBarOver(Box face, CharacterEntityView other)
    {
        if (GameManager.IsLocalPlayer(other.Entity, true)) return false;
        if (other.GetComponent<CharacterUIMain>() is not { Bar.Visible: true } overlay) return false;
        var covered = overlay.Seen.Intersect(face);
        return covered.Width * covered.Height > face.Width * face.Height / 3;
    }

    /// <summary>Returns how far another hero's bar hangs from this hero's head.</summary>
    static float FromHead(CharacterEntityView hero, CharacterEntityView other)
    {
        if (other.GetComponent<CharacterUIMain>() is not { Bar.Visible: true } overlay) return float.PositiveInfinity;
        return Vector2.Distance(overlay.Seen.Middle, new(hero.Face.Middle.X, hero.Face.Y));
    }

    /// <summary>Returns how much of the hero's face is covered, 0 to 1.</summary>
    static float Covered(CharacterEntityView hero, List<EntityView> crowd)
    {
        var face = new List<Vector2>();
        foreach (ref readonly var part in hero.ClipPlayer!.Puppet.Pose(hero.ClipPlayer.Sequence)
            .PlaceParts(hero.ClipPlayer.Frame))
            for (int i = 0; i < Grain * Grain && part.Part.Id.StartsWith("face"); i++)
            {
                var at = part.Part.Bounds.Position
                    + part.Part.Bounds.Size * new Vector2(i % Grain + .5f, i / Grain + .5f) / Grain;
                if (IsDrawn(part.Part, at))
                    face.Add(Vector2.Transform(at, part.Transform * Place(hero)));
            }
        int all = face.Count;
        foreach (var other in crowd)
        {
            if (other == hero || !IsSolid(other) || other.SortingY >= hero.SortingY
                || other.ScreenBounds is { IsEmpty: false }) continue;
            foreach (ref readonly var part in other.ClipPlayer!.Puppet.Pose(other.ClipPlayer.Sequence)
                .PlaceParts(other.ClipPlayer.Frame, shadow: false))
            {
                if (part.Alpha < .6f || !Matrix3x2.Invert(part.Transform * Place(other), out var back)) continue;
                var over = part.Part;
                face.RemoveAll(at => IsDrawn(over, Vector2.Transform(at, back)));
            }
        }
        return all == 0 ? 0 : 1 - face.Count / (float)all;
    }

    static Matrix3x2 Place(EntityView unit)
    {
        float size = unit.LookScale * unit.World.Unit / World.PixelsPerUnit;
        float width = unit.FaceRight == unit.World.IsMirrored ? -size : size;
        return Matrix3x2.CreateScale(width * unit.Stretch.X, size * unit.Stretch.Y)
            * Matrix3x2.CreateRotation(unit.Rotation)
            * Matrix3x2.CreateTranslation(unit.World.ToCanvas(unit.Ground, unit.Height));
    }

    static bool IsDrawn(ArtworkPart part, Vector2 at)
    {
        if (!part.Bounds.Contains(at)) return false;
        var place = (at - part.Bounds.Position) / 4;
        return shapes.GetOrAdd(part, Draw).GetPixel((int)place.X, (int)place.Y).Alpha > 150;
    }

    static SKBitmap Draw(ArtworkPart part)
    {
        var map = new SKBitmap((int)part.Bounds.Width / 4 + 1, (int)part.Bounds.Height / 4 + 1);
        using var canvas = new SKCanvas(map);
        canvas.Clear();
        canvas.Scale(1 / 4f);
        canvas.Translate(-part.Bounds.X, -part.Bounds.Y);
        canvas.DrawPicture(part.Picture);
        return map;
    }

    public void Dispose() => folder.Delete(true);
}

using System.Collections.Concurrent;
using SkiaSharp;
using Velmora.Client.Match;
using Velmora.Engine;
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
    const int StartSeconds = 240, Duration = 180;

    /// <summary>
    /// Rendered frames between two checks, the number of heroes that make a fight, and sample points along each side of
    /// a face's part.
    /// </summary>
    const int FramesBetweenChecks = 15, MinHeroes = 4, Samples = 8;

    /// <summary>Heroes that are drawn. New heroes would change the matches, and with them the results.</summary>
    const int HeroCount = 21;

    /// <summary>Half the width of a health bar, in canvas units.</summary>
    const float HalfBarWidth = 75;

    static readonly ConcurrentDictionary<ArtworkPart, SKBitmap> partImages = new();
    readonly DirectoryInfo folder = Directory.CreateTempSubdirectory("velmora");

    /// <summary>
    /// In the second match, a hero grows to nearly twice its size. VELMORA_MATCHES selects other matches, such as 1-16.
    /// </summary>
    [Fact, Trait("Long", "")]
    public void Fights_leave_the_faces_and_health_bars_of_all_heroes_visible()
    {
        string matches = Environment.GetEnvironmentVariable("VELMORA_MATCHES") ?? "7-8";
        int[] range = [.. matches.Split('-').Select(int.Parse)];
        List<string> bodyErrors = [], barErrors = [];
        int wrongBarCount = 0, farBarCount = 0;
        int faceCount = 0;
        for (int seed = range[0]; seed <= range[1]; seed++)
        {
            using var app = new App(new Preferences(Path.Combine(folder.FullName, "preferences.json")),
                silent: true) { Texts = { Language = "zh-CN" } };
            LocalizationUtil.Use(app.Texts);
            var scene = CreateMatch(seed);
            app.Scenes.Load(scene);
            for (int i = 1; i <= Duration * 60 && MatchSimulation.Verified!.Global.Status == GamePlayStatus.Game; i++)
            {
                app.Update(1 / 60f);
                if (i % FramesBetweenChecks != 0) continue;
                List<EntityView> crowd = [.. scene.World.Children.OfType<CharacterEntityView>()
                    .Where(static unit => unit.Visible)];
                foreach (CharacterEntityView unit in crowd) unit.AdjustSorting(crowd);
                CharacterEntityView[] heroes = [.. crowd.Cast<CharacterEntityView>().Where(IsInSight)];
                if (heroes.Length < MinHeroes) continue;
                faceCount += heroes.Length;
                farBarCount += heroes.Count(static hero => hero.BarOffset.Length() > HalfBarWidth);
                wrongBarCount += heroes.Count(hero => heroes.MinBy(other => GetBarDistance(hero, other)) != hero);
                foreach (var hero in heroes)
                {
                    string moment = $"{seed}: {hero.ClipPlayer!.Puppet.Name} after {StartSeconds + i / 60} s";
                    if (GetCoveredShare(hero, crowd) > .5f) bodyErrors.Add(moment);
                    if (heroes.Any(other => other != hero && IsBarOver(hero.Face, other))) barErrors.Add(moment);
                }
            }
        }
        output.WriteLine($"of {faceCount} faces, {bodyErrors.Count} are covered by bodies and {barErrors.Count} by "
            + $"bars, {wrongBarCount} have another bar nearer than their own, "
            + $"and {farBarCount} have their own too far away");
        output.WriteLine(string.Join('\n', [.. bodyErrors, "", .. barErrors]));
        Assert.InRange(faceCount, 1000, int.MaxValue);
        Assert.InRange(bodyErrors.Count / (double)faceCount, 0, .015);
        Assert.InRange(barErrors.Count / (double)faceCount, 0, .003);
        Assert.InRange(wrongBarCount / (double)faceCount, 0, .02);
        // Just below the map and the clock, bars have no room.
        Assert.InRange(farBarCount / (double)faceCount, 0, .015);
    }

    static GameScene CreateMatch(int seed)
    {
        var config = LocalMatch.CreateConfig(MatchModeType.AIMatching, playerCount: 0, seed, "zh-CN");
        config.GameNetMode = GameNetMode.Local;
        config.BotPrototypes = config.BotPrototypes[..HeroCount];
        config.BotName = config.BotName[..HeroCount];
        var session = new LocalSession(GameData.Content.NewMatch(config), 0);
        LocalMatch.Skip(session, StartSeconds);
        return new(session);
    }

    static bool IsInSight(CharacterEntityView unit) =>
        unit.Type == UnitType.Hero && IsSolid(unit)
            && new Box(default, unit.World.LocalSize).Contains(unit.World.ToCanvas(unit.Ground));

    static bool IsSolid(EntityView unit) => unit is CharacterEntityView
    {
        LookAlpha: > .6f, ClipPlayer.Alpha: > .6f, IsReplacedByEffect: false, IsBodyHidden: false, HasFallen: false
    };

    static bool IsBarOver(Box face, CharacterEntityView other)
    {
        if (GameManager.IsLocalPlayer(other.Entity, true)) return false;
        if (other.GetComponent<CharacterUIMain>() is not { Bar.Visible: true } overlay) return false;
        var coveredArea = overlay.VisibleArea.Intersect(face);
        return coveredArea.Width * coveredArea.Height > face.Width * face.Height / 3;
    }

    /// <summary>Returns how far another hero's bar hangs from this hero's head.</summary>
    static float GetBarDistance(CharacterEntityView hero, CharacterEntityView other)
    {
        if (other.GetComponent<CharacterUIMain>() is not { Bar.Visible: true } overlay) return float.PositiveInfinity;
        return Vector2.Distance(overlay.VisibleArea.Middle, new(hero.Face.Middle.X, hero.Face.Y));
    }

    /// <summary>Returns how much of the hero's face is covered, 0 to 1.</summary>
    static float GetCoveredShare(CharacterEntityView hero, List<EntityView> crowd)
    {
        var facePoints = new List<Vector2>();
        foreach (ref readonly var part in hero.ClipPlayer!.Puppet.GetPose(hero.ClipPlayer.ClipName)
            .PlaceParts(hero.ClipPlayer.Frame))
            for (int i = 0; i < Samples * Samples && part.Part.Id.StartsWith("face"); i++)
            {
                var point = part.Part.Bounds.Position
                    + part.Part.Bounds.Size * new Vector2(i % Samples + .5f, i / Samples + .5f) / Samples;
                if (IsDrawn(part.Part, point))
                    facePoints.Add(Vector2.Transform(point, part.Transform * GetMatrix(hero)));
            }
        int pointCount = facePoints.Count;
        foreach (var other in crowd)
        {
            if (other == hero || !IsSolid(other) || other.SortingY >= hero.SortingY
                || other.ScreenBounds is { IsEmpty: false }) continue;
            foreach (ref readonly var part in other.ClipPlayer!.Puppet.GetPose(other.ClipPlayer.ClipName)
                .PlaceParts(other.ClipPlayer.Frame, shadow: false))
            {
                if (part.Alpha < .6f || !Matrix3x2.Invert(part.Transform * GetMatrix(other), out var inverse)) continue;
                var coveringPart = part.Part;
                facePoints.RemoveAll(point => IsDrawn(coveringPart, Vector2.Transform(point, inverse)));
            }
        }
        return pointCount == 0 ? 0 : 1 - facePoints.Count / (float)pointCount;
    }

    static Matrix3x2 GetMatrix(EntityView unit)
    {
        float size = unit.LookScale * unit.World.Unit / World.PixelsPerUnit;
        float width = unit.FaceRight == unit.World.IsMirrored ? -size : size;
        return Matrix3x2.CreateScale(width * unit.Stretch.X, size * unit.Stretch.Y)
            * Matrix3x2.CreateRotation(unit.Rotation)
            * Matrix3x2.CreateTranslation(unit.World.ToCanvas(unit.Ground, unit.Height));
    }

    static bool IsDrawn(ArtworkPart part, Vector2 point)
    {
        if (!part.Bounds.Contains(point)) return false;
        var pixel = (point - part.Bounds.Position) / 4;
        return partImages.GetOrAdd(part, DrawPart).GetPixel((int)pixel.X, (int)pixel.Y).Alpha > 150;
    }

    static SKBitmap DrawPart(ArtworkPart part)
    {
        var image = new SKBitmap((int)part.Bounds.Width / 4 + 1, (int)part.Bounds.Height / 4 + 1);
        using var canvas = new SKCanvas(image);
        canvas.Clear();
        canvas.Scale(1 / 4f);
        canvas.Translate(-part.Bounds.X, -part.Bounds.Y);
        canvas.DrawPicture(part.Picture);
        return image;
    }

    public void Dispose() => folder.Delete(true);
}

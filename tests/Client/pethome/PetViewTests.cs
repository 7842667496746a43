using System.Text.Json;
using Velmora.Client.Lobby;
using Velmora.Client.PetHome;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.PetHome;

[Trait("Needs", "server")]
public sealed class PetViewTests
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>What was won on the board is only in memory until then.</summary>
    [Theory]
    [InlineData(false, false)]
    [InlineData(true, false)]
    [InlineData(false, true)]
    public void Whoever_goes_home_leaves_the_game_or_is_signed_out_keeps_what_he_has(bool leavesGame, bool isSignedOut) => Device.Play(async device =>
    {
        device.Show(new MainMenu());
        device.Tap("petHome");
        await device.Until(() => device.IsShown("petCatItem"));
        Player.petInfo.goldfish = 777;
        if (isSignedOut) await device.SignIn.Out();
        if (leavesGame) device.Screen = new();
        else
        {
            device.Tap("back");
            device.Screen.Run(.1f, .05f);
        }
        if (isSignedOut) Assert.True(await device.Enter());
        await Store.Settled();
        Store.ClearMemoryData();
        Assert.Equal(777, (await Store.GetPetData())!.Int("goldfish"));
    });

    [Fact]
    public void A_home_that_has_not_come_yet_is_neither_shown_nor_saved() => Device.Run(async device =>
    {
        Player.ForgetAccount();
        device.IsCutOff = true;
        _ = device.Enter();
        device.Show(new MainMenu());
        device.Tap("petHome");
        device.Screen.Run(1, .05f);
        Assert.Equal((false, 0, 0), (device.IsShown("petCatItem"), Player.petInfo.version, Player.petInfo.petCatInfos.Count));
        device.IsCutOff = false;
        await device.Until(() => device.IsShown("petCatItem"));
        Assert.Equal(40, Player.petInfo.diamond);
    });

    /// <summary>Another device may have been there meanwhile.</summary>
    [Fact]
    public void Who_signs_in_again_waits_for_his_home_as_it_is_now() => Device.Play(async device =>
    {
        var before = Player.petInfo;
        await device.SignIn.Out();
        device.IsCutOff = true;
        _ = device.Enter();
        device.Show(new MainMenu());
        device.Tap("petHome");
        device.Screen.Run(1, .05f);
        Assert.Equal((false, 0), (device.IsShown("petCatItem"), before.version));
        device.IsCutOff = false;
        await device.Until(() => device.IsShown("petCatItem"));
        Assert.NotSame(before, Player.petInfo);
    });

    [Fact]
    public void A_cat_at_play_answers_a_tap_where_she_is_seen() => Device.Play(async device =>
    {
        Player.petInfo.petCatInfos[0].toyInfo = new() { id = 1, time = DateTimeUtil.GetSecondsTimestamp() };
        device.Show(new MainMenu());
        device.Tap("petHome");
        await device.Until(() => device.IsShown("catToy"));
        device.Screen.Run(1, .05f);
        var stage = device.Screen.App.Stage;
        var seen = stage.Root.Find("catToy").Place.Middle * stage.K;
        foreach (var phase in (Phase[])[Phase.Down, Phase.Up]) stage.Pointer(0, phase, seen);
        Assert.True(device.IsShown("growthBar"));
    });

    [Fact]
    public void Friends_read_each_others_stories_and_nonsense_costs_only_its_writer() => Device.Play(async device =>
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        Player.petInfo.meowFriendCircles = [Story(0, now - 59), Story(1, now - 3599)];
        await Store.UpdatePetData();
        var own = (await Store.GetMeowFriendCircles([Player.ObjectId]))!;
        Row friend = RowOf("friend", JsonSerializer.Serialize(new[] { Story(2, now - 90_000) }, CloudJson.Options)),
            vandal = RowOf("vandal", $$"""[7, null, "喵", { "catId": "x" }, { "catId": 99, "timeStamp": {{now}} }, { "outingEventId": -7, "timeStamp": {{now}} }, { "timeStamp": 9000000000000000000 }, { "outingEventId": 3, "timeStamp": {{now}}, "collectionCode": null, "userName": "喵小侠", "collectionValue": 2000000000 }]""");

        var stories = PetStory.Read([.. own, vandal, RowOf("fool", "\"stories\""), friend], now);
        Assert.Equal([3, 0, 1, 2], stories.Select(static story => story.Outing.id));
        Assert.Equal(("", 0), (stories[0].Player, stories[0].Value));       // nobody speaks for others
        Assert.Equal(["1分钟前", "1分钟前", "59分钟前", "1天前"], stories.Select(story => PetStory.GetTimeDifference(story.Time, now)));
    });

    static PetMeowFriendCircleInfo Story(int outing, long time) => new() { outingEventId = outing, timeStamp = time, collectionCode = "button" };

    static Row RowOf(string player, string stories) => new(new("PetForm", player, 0, 0, new() { ["userId"] = CloudJson.Write(player), ["meowFriendCircles"] = JsonSerializer.Deserialize<JsonElement>(stories) }));
}

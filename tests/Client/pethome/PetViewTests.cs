/*
 * Plays the pet home through its screens on a test device with a server, tapping buttons by their
 * ids and comparing what is shown with the player's record. Most tests open the pet home from the
 * main menu and wait for the server's first answer before they act. Some change the server's row
 * behind the device's back, or delay, disturb or cut the connection, to check that the server's
 * state wins and that nothing is paid twice. Actions that reach the server need waiting, and the
 * screen needs frames run by hand.
 */
using Velmora.Client.Lobby;
using Velmora.Client.PetHome;
using Velmora.Client.Tests.Core;

namespace Velmora.Client.Tests.PetHome;

[Trait("Needs", "server")]
public sealed class PetViewTests
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <summary>
    /// Looked up on each use, so it follows the record when an answer or another sign-in replaces
    /// it.
    /// </summary>
    static PetCatInfo Cat => Player.petInfo.Cats[0];

    static async Task OpenPetHome(TestDevice device)
    {
        device.Show(new MainMenu());
        device.Tap("petHome");
        // The server sets this time when the player has opened the pet home.
        await device.Until(() => device.IsShown("petCatItem") && Cat.emotionUpdateTime > 0);
        // Half a second of frames lets the opening finish before a test taps something.
        device.Screen.Run(.5f, .05f);
    }

    static string ReadText(TestDevice device, string id) => device.Screen.App.Scenes.All[^1].Root.Find<Widget>(id).Text;

    [Theory]
    [InlineData(false)]
    [InlineData(true)]
    public void Cat_food_is_paid_once_and_appears_on_every_device(bool isNetworkBad) => TestDevice.Play(async device =>
    {
        await OpenPetHome(device);
        device.Tap("catBtn");
        device.Tap("foodBtn");
        // The second press comes before the purchase is known to be done, and it may not cost
        // anything: the check expects 500 silverfish less a single price.
        await device.Press("buyBtn", times: 2);
        await device.Until(() => !device.IsShown("foods"));
        int price = PetConfigInfo.OfGame.FindFoodConfig(Cat.foodInfo.id)!.price;
        Assert.Equal((500 - price, 100), (Player.petInfo.silverfish, Cat.food));
        // A new screen and a new sign-in stand for another device, so the values below have to
        // come from the server and not from this one's memory.
        device.Screen = new();
        await device.SignIn.SignOut();
        Assert.True(await device.Enter());
        Assert.Equal((500 - price, 100), (Player.petInfo.silverfish, Cat.food));
    }, isNetworkBad);

    [Fact]
    public void Pet_home_that_has_changed_on_another_device_shows_the_change_instead_of_buying() =>
        TestDevice.Play(async device =>
    {
        await OpenPetHome(device);
        device.Tap("catBtn");
        device.Tap("foodBtn");
        var fedCat = new PetCatInfo
            { food = 90, foodInfo = new() { id = 3, time = DateTimeUtil.GetSecondsTimestamp() - 5 } };
        // Changes the row just before the feeding request is handled, while this device still
        // shows the old state. The purchase must be refused, with 470 silverfish and food 3 taken
        // over from the server.
        device.Disruption = new(nameof(FeedCat), times: 1)
        {
            BeforeRequest = _ => device.Server.ChangeRow(Player.ObjectId, PetInfo.Class,
                new() { ["silverfish"] = 470, ["cats"] = new[] { fedCat } })
        };
        await device.Press("buyBtn");
        await device.Until(() => device.HasShown("家里刚变过样，再看看"));
        Assert.Equal((470, 3), (Player.petInfo.silverfish, Cat.foodInfo.id));
        Assert.Equal("90/100", ReadText(device, "catFoodValueText"));
    });

    [Fact]
    public void Pet_home_keeps_windows_open_when_a_late_response_arrives() => TestDevice.Play(async device =>
    {
        // The shared opening helper can't be used here, because it waits for the very answer that
        // is held back. Two windows are opened first, and only then does the answer arrive.
        var delay = device.Disruption = Disruption.DelayResponse(nameof(UpdatePetHome));
        device.Show(new MainMenu());
        device.Tap("petHome");
        device.Screen.Run(.5f, .05f);
        device.Tap("catBtn");
        device.Tap("foodBtn");
        await delay.End();
        // The time is set only by the server's answer, so this shows that the late answer has been
        // applied.
        await device.Until(static () => Cat.emotionUpdateTime > 0);
        device.Screen.Run(.5f, .05f);
        Assert.True(device.IsShown("growthBar") && device.IsShown("foods"));
    });

    [Fact]
    public void Collection_contains_what_the_cat_has_brought_home() => TestDevice.Play(async device =>
    {
        await OpenPetHome(device);
        device.Tap("bookBtn");
        device.Screen.Run(.5f, .05f);
        Assert.Equal("总收藏值：0", ReadText(device, "collectTotalValue"));
        device.Press(Key.Escape);
        var petHome = Panel.GetOrCreate<PetView>(device.Screen.App.Scenes.All[^1]);
        while (Player.petInfo.collections.Count == 0)             // the cat doesn't find something on every outing
        {
            // Each round gives the player a cat that has just returned with a letter, then closes
            // and reopens the pet home so that it shows her. Opening the letter may add a find; if
            // not, the story is closed and the loop goes on.
            var returnedCat = new PetCatInfo
                { goOutInfo = new() { id = 22, time = 1, count = PetHomeRules.ReturnedWithLetter } };
            await device.GivePlayer(PetInfo.Class, new() { ["cats"] = new[] { returnedCat } });
            petHome.Close();
            device.Screen.Run(.1f, .05f);
            petHome.Open();
            await device.Press("chatboxEmailBtn");
            await device.Until(() => device.IsShown("MeowFriendCircleView"));
            device.Press(Key.Escape);
        }
        device.Tap("bookBtn");
        device.Screen.Run(.5f, .05f);
        Assert.Equal($"总收藏值：{Player.petInfo.collections[0].value}", ReadText(device, "collectTotalValue"));
    });

    [Fact]
    public void Pet_home_opens_only_when_it_has_loaded() => TestDevice.Run(async device =>
    {
        Player.ForgetAccount();
        device.IsOffline = true;
        // Not awaited, as signing in can't finish while the device is offline.
        _ = device.Enter();
        device.Show(new MainMenu());
        device.Tap("petHome");
        device.Screen.Run(1, .05f);
        Assert.False(device.IsShown("petCatItem"));
        device.IsOffline = false;
        // There is no second tap: the one made offline has to take effect once the player's data
        // arrives.
        await device.Until(() => device.IsShown("petCatItem"));
        Assert.Equal(40, Player.petInfo.diamond);
    });

    [Fact]
    public void Cat_that_plays_is_at_home_and_reacts_to_taps_on_it_and_on_its_toy() => TestDevice.Play(async device =>
    {
        var playingCat = new PetCatInfo
            { id = 3, toyInfo = new() { id = 1, time = DateTimeUtil.GetSecondsTimestamp() } };
        await device.GivePlayer(PetInfo.Class, new() { ["cats"] = new[] { playingCat } });
        await OpenPetHome(device);
        device.Screen.Run(1, .05f);
        var stage = device.Screen.App.Stage;
        var place = stage.Root.Find("petCatItem");
        var cat = (PuppetNode)place.Find("cat");
        Assert.Equal((true, 1f), (cat.IsShown, cat.TotalAlpha));
        Assert.Equal("puppets/pet_3", cat.ClipPlayer.Puppet.Name);
        foreach (string target in (string[])["cat", "catToy"])
        {
            // Bounds are in stage units and the pointer works in pixels. Sending real touches also
            // checks that nothing covers the cat or the toy.
            var position = place.Find(target).Bounds.Middle * stage.PixelsPerUnit;
            stage.HandlePointer(0, TouchPhase.Down, position);
            stage.HandlePointer(0, TouchPhase.Up, position);
            Assert.True(device.IsShown("growthBar"), target);
            device.Press(Key.Escape);
            // Esc closes only the window with the cat's wishes.
            Assert.Equal((false, true), (device.IsShown("growthBar"), device.IsShown("petCatItem")));
        }
    });

    [Fact]
    public void Stories_of_friends_cats_are_shown_unless_this_version_does_not_know_the_place() =>
        TestDevice.Play(async device =>
    {
        long now = DateTimeUtil.GetSecondsTimestamp();
        var (_, friend) = await device.AddFriend();
        // Outing 99 isn't in the game's tables, so this story must be left out even though it is
        // the newest.
        await device.Server.ChangeRow(friend.Id, PetInfo.Class,
            new() { [nameof(PetStories.meowFriendCircles)] = new[] { Story(2, now - 90_000), Story(99, now) } });
        await device.GivePlayer(PetInfo.Class,
            new() { [nameof(PetStories.meowFriendCircles)] = new[] { Story(0, now - 59), Story(1, now - 3599) } });
        var rows = await Store.GetMeowFriendCircles([Player.ObjectId, friend.Id]);
        var stories = PetStory.Read(rows!);
        // Stories of both players are merged with the newest first: 59 seconds, 3599 seconds and
        // 90,000 seconds old.
        Assert.Equal([(0, Player.UserName), (1, Player.UserName), (2, friend.Nickname)],
            stories.Select(static story => (story.Outing.id, story.PlayerName)));
        // Ages are rounded down, so 3599 seconds are 59 minutes and 25 hours are one day, but less
        // than a minute still counts as one.
        Assert.Equal(["1分钟前", "59分钟前", "1天前"], stories.Select(story => PetStory.GetTimeDifference(story.Time, now)));

        static PetMeowFriendCircleInfo Story(int outing, long time) =>
            new() { outingEventId = outing, timeStamp = time, collectionCode = "button" };
    });
}

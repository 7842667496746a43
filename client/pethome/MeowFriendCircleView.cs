namespace Velmora.Client.PetHome;

/// <summary>Posts about the outings of the player's cats and of friends' cats.</summary>
public sealed class MeowFriendCircleView()
    : Panel("petfeed", "MeowFriendCircleView", opens: static sounds => sounds.PlayCommonButtonClick(),
        closes: static sounds => sounds.PlayCommonButtonClick())
{
    /// <summary>The list of all posts.</summary>
    [Id] readonly ScrollList content = null!;

    /// <summary>A single post, which is shown without the list when a cat has just come home.</summary>
    [Id] readonly Node item = null!;
    [Id] readonly Node emptyFeed = null!;
    List<PetStory> stories = [];

    protected override void OnCreate()
    {
        item.Attach(new MeowFriendCircleItem());
        var createRow = content.CreateRow;
        content.CreateRow = () =>
        {
            var post = createRow();
            post.Attach(new MeowFriendCircleItem());
            return post;
        };
        content.Bind = (post, i) => post.GetComponent<MeowFriendCircleItem>()!.Show(stories[i]);
    }

    /// <summary>Shows the story of the player's own cat, which has just come home.</summary>
    public void ShowCatOutingEvent(PetMeowFriendCircleInfo story)
    {
        var player = UserManager.Instance;
        if (PetStory.Of(story, player.UserName, player.Avatar) is not { } post) return;
        Show(isOwnStory: true);
        item.GetComponent<MeowFriendCircleItem>()!.Show(story.collectionValue > 0
            ? post : post with { FoundItem = null });
    }

    /// <summary>Shows all posts, newest first.</summary>
    public override async void Open()
    {
        if (IsOpen) return;
        Show(isOwnStory: false);
        var player = UserManager.Instance;
        var rows = await LoadingOverlay.Load(Node,
            () => TapDataStorage.Instance.GetMeowFriendCircles([player.ObjectId,
                .. player.friendInfos.Select(static friend => friend.User.Id)]));
        if (rows == null || IsDestroyed || item.Visible) return;
        stories = PetStory.Read(rows);
        content.Count = stories.Count;
        emptyFeed.Visible = stories.Count == 0;
        content.Refresh();
    }

    void Show(bool isOwnStory)
    {
        item.Visible = isOwnStory;
        content.Visible = !isOwnStory;
        emptyFeed.Visible = false;
        content.Count = 0;
        content.Offset = 0;
        base.Open();
    }
}

/*
 * Opens one panel of the client by itself, with enough content to look at it. CreateFor chooses
 * the scene: hero selection, a practice match for panels from the namespace of GameScene, or the
 * home screen otherwise. On the home screen, OnCreate attaches the managers and calls Open, which
 * fills certain panels with examples. In a match, a PanelOpener waits until play has begun and
 * then opens the panel by its table name.
 */
using Velmora.Client.Heroes;
using Velmora.Client.Lobby;
using Velmora.Client.Match;
using Velmora.Client.Rewards;
using Velmora.Client.Shop;
using Velmora.Client.Social;
using Velmora.Sim;

namespace Velmora.Client.Gallery;

/// <summary>
/// A panel in front of the home screen, with the data of the sample account. The panel reacts to taps.
/// </summary>
sealed class PanelScene(Panel panel) : Scene
{
    /// <summary>Returns the scene for a panel. Panels of a match open in a practice match.</summary>
    public static Scene CreateFor(Panel panel)
    {
        string language = LocalizationUtil.Table!.Language;
        if (panel is CharacterSelectionManager)
            return LocalMatch.CreateHeroSelection(MatchModeType.AIMatching, seed: 7, language);
        if (panel.GetType().Namespace != typeof(GameScene).Namespace) return new PanelScene(panel);
        var match = LocalMatch.CreateScene(GameData.Heroes[0], MatchModeType.Practice, 0, seed: 7, language);
        // Only the table name goes into the match. The opener asks the scene for its own panel of
        // that name, so the instance passed to CreateFor isn't the one that opens.
        match.Root.Add(new Node()).Attach(new PanelOpener(panel.Table));
        return match;
    }

    protected override void OnCreate()
    {
        Root.Attach(new MenuManager());
        Root.Attach(new GUISoundManager());
        Root.Attach(new GUIFeedbacksManager { Home = Root.Add(App.Screens.Build("menu", samples: true)) });
        Open(Panel.AddTo(this, panel));
    }

    /// <summary>Opens a panel. Some need sample content.</summary>
    public static void Open(Panel panel)
    {
        switch (panel)
        {
            // The list pattern needs at least one friend. Without one, as for a newcomer, this
            // case and the one for RoomView are skipped and the panel opens by the default case,
            // without sample content.
            case PlayerDetails playerCard when UserManager.Instance.friendInfos is [var friend, ..]:
                playerCard.Show(friend.User.Id, "", friend.User.Nickname, 14);
                break;
            case ClaimRewardsView claimView:
                var heirloom = RewardInheritInfo.Of(HeirloomSets.FindHeirloom(202)!, 4);
                var hero = RewardHeroInfo.Of("石墩_1")!;
                claimView.Show([RewardInfo.Coins(320), RewardInfo.Experience(100), heirloom, hero],
                    static _ => Task.FromResult(true));
                break;
            case InsufficientVoucherView offerView:
                offerView.Offer(28, MenuManager.Localization("悟空"), static () => Task.CompletedTask);
                break;
            case RoomView when UserManager.Instance is { friendInfos: [var firstFriend, ..] } player:
                var seats = GameLobby.Instance.Team.Seats;
                seats[0] = new(firstFriend.User.Id, firstFriend.User.Nickname, false, "还没回来");
                seats[1] = new(player.ObjectId, player.UserName, true, "");
                MenuManager.Instance!.NotifyChanged();
                panel.Open();
                break;
            case RoomPanel:
                panel.Open();
                var members = UserManager.Instance.friendInfos;
                // Zip stops at the shortest of the three sequences, so seats beyond the number of
                // friends keep their free mark.
                foreach (var (seat, free, member) in
                    panel.Widgets.FindAll<Widget>("seat").Zip(panel.Widgets.FindAll<Node>("free"), members))
                {
                    free.Visible = false;
                    seat.Find<Widget>("name").Text = member.User.Nickname;
                    seat.Find<Widget>("avatar").ShowAvatar(member.User.Avatar);
                }
                break;
            case HeroDetails detailsPanel: detailsPanel.Show(FindHeroToBuy()); break;
            // The window keeps the prices that it was given. If they are outdated, a purchase shows the new ones.
            case ShopBuyView buyView:
                var offer = Offer.OfHero(FindHeroToBuy());
                buyView.Show(offer.Portrait, offer.Title, coin: 1888, voucher: 58, voucherOriginal: 158,
                    onCoinUnlock: static () => Task.CompletedTask, onVoucherUnlock: static () => Task.CompletedTask);
                break;
            default: panel.Open(); break;
        }
    }

    /// <summary>
    /// Falls back to the first hero when the player owns them all, so the purchase panels have
    /// something to offer.
    /// </summary>
    static HeroInfo FindHeroToBuy() =>
        GameData.Heroes.FirstOrDefault(static hero => !HeroCollection.Owns(hero, 0)) ?? GameData.Heroes[0];

    /// <summary>Opens a panel of the match shortly after the match has begun.</summary>
    sealed class PanelOpener(string table) : Component
    {
        const float Delay = .5f;

        protected override void OnUpdate(float time)
        {
            // Returns until a verified state exists, its status is Game and half a second of game
            // time has passed. The node destroys itself after opening, so this happens once.
            if (MatchSimulation.Verified?.Global is not { Status: GamePlayStatus.Game } global) return;
            if (global.GameTime < (Engine.Fp)Delay) return;
            if (table == "result") ((GameScene)Scene).HideControls();
            Panel.GetOrCreate(Scene, table)!.Open();
            Node.Destroy();
        }
    }
}

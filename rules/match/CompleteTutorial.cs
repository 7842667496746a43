/*
 * Marks the tutorial as completed on the account, then grants the coins and XP set in
 * RewardCalculator.TutorialReward.
 */
namespace Velmora.Rules;

/// <summary>Completes the tutorial. The reward is given once.</summary>
public sealed record CompleteTutorial() : PlayerAction<bool>(Experience.Class)
{
    public override bool Apply(ActionContext context)
    {
        // This flag is what blocks a second reward, so a repeated call throws before anything is
        // granted.
        if (context.Account.isCompletedNoviceGuidance)
            throw new CloudException(CloudError.AlreadyDone, "the tutorial is already completed");
        context.Account.isCompletedNoviceGuidance = true;
        context.Grant(new(RewardKind.Coins, RewardCalculator.TutorialReward.Coin));
        context.Grant(new(RewardKind.Xp, RewardCalculator.TutorialReward.Xp));
        return true;
    }
}

using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Tutorial steps that the match itself detects.</summary>
static class TutorialRules
{
    /// <summary>The player's team.</summary>
    internal const int PlayerTeam = 0;

    const int RequiredMinions = 4;          // minions that must die to complete the lesson on earning gold
    const int GoldReward = 1000;            // gold that the player gets for completing it

    extension(Frame frame)
    {
        public bool IsTutorial => frame.Config.MatchModeType == MatchModeType.NoviceGuidance;

        /// <summary>Reports the first time that the player completes a lesson.</summary>
        /// <param name="nextLesson">a <see cref="TutorialLesson"/></param>
        public void CompleteStep(ref bool isCompleted, EntityRef hero, int nextLesson)
        {
            if (isCompleted) return;
            isCompleted = true;
            frame.Events.NoviceGuidanceStep(hero, nextLesson);
        }

        /// <summary>
        /// Marks attacking or using a skill as learnt if the player does it before the tutorial explains it.
        /// </summary>
        public void MarkAbilityLearnt(in CharacterData unit, AbilityType type)
        {
            if (!frame.IsTutorial || unit.Type != UnitType.Hero || unit.TeamID != PlayerTeam) return;
            ref var guidance = ref frame.Global.NoviceGuidance;
            guidance.Attack |= type.IsAttack;
            guidance.ReleaseSkill |= type is AbilityType.Skill_1 or AbilityType.Skill_2 or AbilityType.Skill_3;
        }

        /// <summary>
        /// Whether neutral creatures are inactive. In the tutorial, they don't attack and can't be attacked until the
        /// player has destroyed the first tower.
        /// </summary>
        public bool IsInactiveCreature(UnitType type) => type == UnitType.NPC && frame.IsTutorial
            && !frame.Global.NoviceGuidance.DestroyTower;

        /// <summary>Counts an enemy minion that the player has killed or that has died nearby.</summary>
        public void CountMinion(EntityRef hero, ref CharacterData unit)
        {
            ref int count = ref frame.Global.NoviceGuidance.KillMinionCount;
            if (!frame.IsTutorial || unit.TeamID != PlayerTeam || count >= RequiredMinions) return;
            count++;
            switch (count)
            {
                case 1:
                    CharacterData.ResetCd(frame, hero, AbilityType.Skill_1);
                    frame.Events.NoviceGuidanceStep(hero, TutorialLesson.Cast);
                    break;
                case 2:
                    frame.Events.NoviceGuidanceStep(hero, TutorialLesson.Farm);
                    break;
                case RequiredMinions:
                    unit.Coins += GoldReward;
                    frame.Events.NoviceGuidanceStep(hero, TutorialLesson.BuyMore);
                    break;
            }
        }
    }
}

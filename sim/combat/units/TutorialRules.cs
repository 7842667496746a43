using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>Tutorial steps that the match itself detects.</summary>
static class TutorialRules
{
    /// <summary>
    /// Number of minions that must die to complete the lesson on earning gold, and the gold that the player then gets.
    /// </summary>
    const int RequiredMinions = 4, GoldReward = 1000;

    extension(Frame frame)
    {
        public bool IsTutorial => frame.Config.MatchModeType == MatchModeType.NoviceGuidance;

        /// <summary>Reports a tutorial step the first time it is completed.</summary>
        public void CompleteStep(ref bool isCompleted, EntityRef hero, int step)
        {
            if (isCompleted) return;
            isCompleted = true;
            frame.Events.NoviceGuidanceStep(hero, step);
        }

        /// <summary>
        /// Marks attacking or using a skill as learnt if the player does it before the tutorial explains it.
        /// </summary>
        public void MarkAbilityLearnt(in CharacterData unit, AbilityType type)
        {
            if (!frame.IsTutorial || unit.Type != UnitType.Hero || unit.TeamID != 0) return;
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
            if (!frame.IsTutorial || unit.TeamID != 0 || count >= RequiredMinions) return;
            count++;
            switch (count)
            {
                case 1:
                    CharacterData.ResetCd(frame, hero, AbilityType.Skill_1);
                    frame.Events.NoviceGuidanceStep(hero, 4);
                    break;
                case 2:
                    frame.Events.NoviceGuidanceStep(hero, 5);
                    break;
                case RequiredMinions:
                    unit.Coins += GoldReward;
                    frame.Events.NoviceGuidanceStep(hero, 6);
                    break;
            }
        }
    }
}

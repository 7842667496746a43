using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The steps of the tutorial that the rules of the match notice.</summary>
static class TutorialRules
{
    /// <summary>After so many minions the player has learnt to earn money.</summary>
    const int Minions = 4, Reward = 1000;

    extension(Frame frame)
    {
        public bool IsTutorial => frame.Config.MatchModeType == MatchModeType.NoviceGuidance;

        /// <summary>Raises a step the first time that it is taken.</summary>
        public void TakeStep(ref bool done, EntityRef hero, int step)
        {
            if (done) return;
            done = true;
            frame.Events.NoviceGuidanceStep(hero, step);
        }

        /// <summary>Whoever strikes or casts before he is taught to needn't be taught.</summary>
        public void NoteAbility(in CharacterData unit, AbilityType type)
        {
            if (!frame.IsTutorial || unit.Type != UnitType.Hero || unit.TeamID != 0) return;
            ref var guidance = ref frame.Global.NoviceGuidance;
            guidance.Attack |= type.IsAttack;
            guidance.ReleaseSkill |= type is AbilityType.Skill_1 or AbilityType.Skill_2 or AbilityType.Skill_3;
        }

        /// <summary>
        /// Until his first tower has fallen the garden's own creatures sleep: no blow seeks them, and they strike nobody who
        /// passes by. He has enough to learn, and nobody has told him of them.
        /// </summary>
        public bool LetsSleep(UnitType type) => type == UnitType.NPC && frame.IsTutorial && !frame.Global.NoviceGuidance.DestroyTower;

        /// <summary>A minion of the foe's has fallen to the player, or beside him.</summary>
        public void CountMinion(EntityRef hero, ref CharacterData unit)
        {
            ref int count = ref frame.Global.NoviceGuidance.KillMinionCount;
            if (!frame.IsTutorial || unit.TeamID != 0 || count >= Minions) return;
            switch (count++)
            {
                case 0:
                    CharacterData.ResetCd(frame, hero, AbilityType.Skill_1);
                    frame.Events.NoviceGuidanceStep(hero, 4);
                    break;
                case 1:
                    frame.Events.NoviceGuidanceStep(hero, 5);
                    break;
                case 3:
                    unit.Coins += Reward;
                    frame.Events.NoviceGuidanceStep(hero, 6);
                    break;
            }
        }
    }
}

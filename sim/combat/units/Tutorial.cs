using Velmora.Engine;

namespace Velmora.Sim;

/// <summary>The steps of the tutorial that the rules of the match notice.</summary>
static class Tutorial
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

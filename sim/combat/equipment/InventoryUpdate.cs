using Velmora.Simulation;

namespace Velmora.Sim;

/// <summary>What the equipment does in a tick, and the logs of hits that it reacts to.</summary>
public unsafe partial struct Inventory
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (FearlessTime <= 0) FearlessSufferDamagesNumber = 0;
        else FearlessTime -= frame.DeltaTime;
        if (Items.IsNone) return;

        UpdateStrikeHard(frame, owner);
        RunSkills(frame, owner);
        IsReleaseSkill = SufferDamage.IsEnabled = CauseDamage.IsEnabled = false;
        ForgetHits(frame);
    }

    /// <summary>Of equal unique skills only the one in the first slot runs, even while it cools down.</summary>
    void RunSkills(Frame frame, EntityRef owner)
    {
        var unique = frame.Scratch.InventorySkillIds;
        unique.Clear();
        foreach (ref var item in frame.Open(Items))
        {
            if (InventorySystem.GetCommodityInfo(frame, item.Index) is not { } info) continue;
            var timers = frame.Open(item.AbilityCds);
            for (int i = 0; i < timers.Count; i++)
            {
                var skill = info.EquipSkills[i];
                if (!skill.IsUnique || !unique.Contains(skill.SkillId))
                {
                    ApplyEquipSkill(frame, owner, skill, ref timers[i]);
                    unique.Add(skill.SkillId);
                }
                timers[i].Update(frame);
            }
        }
    }

    public void ApplyEquipSkill(Frame frame, EntityRef owner, EquipSkill skill, ref CooldownBehavior timer)
    {
        if (timer.Enabled && !frame.Get<CharacterData>(owner).IsDead) new EquipRun(frame, owner, ref this, skill, ref timer).Run();
    }

    readonly void ForgetHits(Frame frame)
    {
        var suffered = frame.Open(SufferDamages);
        Fp since = frame.Tick - frame.TicksOf(5);
        for (int i = suffered.Count - 1; i >= 0; i--)
            if (suffered[i].FrameNumber < since) suffered.RemoveAt(i);

        // The last of the old hits stays until the next one is old, too: it tells how long the owner has kept hitting.
        var caused = frame.Open(CauseDamageFrameNumber);
        since = frame.Tick - frame.TicksOf(8);
        while (caused.Count > 0 && caused[Math.Min(1, caused.Count - 1)] < since) caused.RemoveAt(0);

        var answered = frame.Open(ColdIronTargetInfos);
        since = frame.Tick - frame.TicksOf(3);
        for (int i = answered.Count - 1; i >= 0; i--)
            if (answered[i].FrameNumber < since) answered.RemoveAt(i);
    }

    public static EntityRef TryInstantiateProjectile(Frame frame, EntityRef owner, EntityRef target, AssetRefEntityPrototype prototype) =>
        new SkillObject { Target = target, Owner = owner, IsEquipSkill = true }.Put(frame, prototype);

    /// <summary>The hero fights at a distance.</summary>
    public static bool IsRemoteHero(Frame frame, EntityRef entity)
    {
        var abilities = frame.Find<Abilities>(entity);
        var attack = abilities == null ? null : abilities->GetAbility(frame, AbilityType.Attack);
        return attack != null && attack->Data.Field switch
        {
            AbilityData.RANGESKILL => attack->Data.RangeSkill.SkillRange >= 5,
            AbilityData.SKILLSHOT => attack->Data.SkillShot.AttackRange >= 5,
            _ => false,
        };
    }

    /// <summary>Nobody has hit the unit for 7 seconds, and it has hit nobody.</summary>
    public static bool IsDisengageBattle(Frame frame, EntityRef entity)
    {
        ref var unit = ref frame.Get<CharacterData>(entity);
        Fp since = frame.Tick - frame.TicksOf(7);
        return unit.AttackingFrame < since && unit.InjuredFrame < since;
    }
}

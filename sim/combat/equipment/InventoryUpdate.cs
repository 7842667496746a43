using Velmora.Engine;

namespace Velmora.Sim;

// Runs the equipment skills in each tick, and removes the recorded hits that have become too old for them.
public unsafe partial struct Inventory
{
    public void Update(Frame frame, EntityRef owner)
    {
        if (FearlessTime <= 0) FearlessSufferDamagesNumber = 0;
        else FearlessTime -= frame.DeltaTime;
        if (Items.IsNone) return;

        UpdateStrikeHard(frame, owner);
        RunSkills(frame, owner);
        foreach (ref var item in frame.Open(Items))
            foreach (ref var timer in frame.Open(item.AbilityCds)) timer.Update(frame);
        IsReleaseSkill = false;
        SufferDamage.IsEnabled = false;
        frame.Open(SufferDamagesInTick).Clear();
        frame.Open(CauseDamages).Clear();
        frame.Get<CharacterData>(owner).ResetFamousKnifeCD = false;
        ForgetHits(frame);
    }

    /// <summary>
    /// Runs the skills. If the hero has several variants of a unique skill, only the strongest one runs. The others
    /// don't run during its cooldown either. If the variants are equally strong, the one in the first slot runs.
    /// </summary>
    void RunSkills(Frame frame, EntityRef owner)
    {
        var skills = frame.Scratch.EquipSkills;
        skills.Clear();
        var items = frame.Open(Items);
        for (int slot = 0; slot < items.Count; slot++)
        {
            if (InventorySystem.GetCommodityInfo(frame, items[slot].Index) is not { } info) continue;
            for (int i = 0; i < info.EquipSkills.Count; i++)
            {
                var skill = info.EquipSkills[i];
                int existingIndex = skill.IsUnique ? IndexOf(skills, skill.SkillId) : -1;
                if (existingIndex < 0) skills.Add((skill, slot, i));
                else if (IsStronger(skill, skills[existingIndex].Skill)) skills[existingIndex] = (skill, slot, i);
            }
        }
        foreach (var (skill, slot, i) in skills)
        {
            ref var timer = ref frame.Open(items[slot].AbilityCds)[i];
            if (EquipmentSkillRunner.ReactsToHit(skill.EquipSkillName))
                foreach (ref var hit in frame.Open(CauseDamages))
                {
                    CauseDamage = hit;
                    ApplyEquipSkill(frame, owner, skill, ref timer);
                }
            else if (EquipmentSkillRunner.ReactsToHitTaken(skill.EquipSkillName))
                foreach (ref var hit in frame.Open(SufferDamagesInTick))
                {
                    SufferDamage = hit;
                    ApplyEquipSkill(frame, owner, skill, ref timer);
                }
            else ApplyEquipSkill(frame, owner, skill, ref timer);
        }
        CauseDamage = default;
    }

    /// <summary>
    /// Compares two variants of a skill. <see cref="EquipSkillName"/> lists the variants from the strongest to the
    /// weakest.
    /// </summary>
    static bool IsStronger(EquipSkill skill, EquipSkill other) =>
        skill.IsSmallPieces == other.IsSmallPieces ? skill.EquipSkillName < other.EquipSkillName : other.IsSmallPieces;

    static int IndexOf(List<(EquipSkill Skill, int, int)> skills, int id)
    {
        int i = skills.Count - 1;
        while (i >= 0 && skills[i].Skill.SkillId != id) i--;
        return i;
    }

    /// <summary>Runs an equipment skill, unless it is cooling down or the hero is dead.</summary>
    public void ApplyEquipSkill(Frame frame, EntityRef owner, EquipSkill skill, ref CooldownBehavior timer)
    {
        if (timer.Enabled && !frame.Get<CharacterData>(owner).IsDead)
            new EquipmentSkillRunner(frame, owner, ref this, skill, ref timer).Run();
    }

    readonly void ForgetHits(Frame frame)
    {
        var hitsTaken = frame.Open(SufferDamages);
        Fp minTick = frame.Tick - frame.TicksOf(5);
        for (int i = hitsTaken.Count - 1; i >= 0; i--)
            if (hitsTaken[i].FrameNumber < minTick) hitsTaken.RemoveAt(i);

        // The first entry stays until the second one has expired, too. Its tick shows for how long the owner has been
        // hitting heroes.
        var hitTicks = frame.Open(CauseDamageFrameNumber);
        minTick = frame.Tick - frame.TicksOf(8);
        while (hitTicks.Count > 1 && hitTicks[1] < minTick) hitTicks.RemoveAt(0);
        if (hitTicks.Count == 1 && hitTicks[0] < minTick) hitTicks.RemoveAt(0);

        var slowedAttackers = frame.Open(ColdIronTargetInfos);
        minTick = frame.Tick - frame.TicksOf(3);
        for (int i = slowedAttackers.Count - 1; i >= 0; i--)
            if (slowedAttackers[i].FrameNumber < minTick) slowedAttackers.RemoveAt(i);
    }

    /// <summary>Spawns an object of an equipment skill at its target.</summary>
    public static EntityRef TryInstantiateProjectile(Frame frame, EntityRef owner, EntityRef target,
        AssetRefEntityPrototype prototype) =>
        new SkillObject { Target = target, Owner = owner, IsEquipSkill = true }.SpawnAtTarget(frame, prototype);

    /// <summary>Whether the hero's basic attack is ranged.</summary>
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

    /// <summary>Whether the unit has been out of combat for 7 seconds.</summary>
    public static bool IsDisengageBattle(Frame frame, EntityRef entity)
    {
        ref var unit = ref frame.Get<CharacterData>(entity);
        Fp minTick = frame.Tick - frame.TicksOf(7);
        return unit.AttackingFrame < minTick && unit.InjuredFrame < minTick;
    }
}

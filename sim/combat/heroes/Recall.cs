namespace Velmora.Sim;

// Recall to the base. It takes a few seconds and stops when the hero moves, casts or is hit.
readonly unsafe ref partial struct Hero
{
    /// <summary>
    /// Starts a recall, unless one is running or the hero is dead. Returns false if the hero is stunned or walking to a
    /// target.
    /// </summary>
    public bool Recall()
    {
        if (Unit.IsBackToCity || Unit.IsDead) return true;
        if (Abilities.IsPathFinding(frame, Entity) || Unit.PlayerState == PlayerState.Stunned) return false;
        Unit.IsBackToCity = true;
        Unit.BackToCityTime = RuntimeConfig.RecallTime;
        Abilities.IsAutoAttack = false;
        var effect = new SkillObject { Target = Entity, Owner = Entity }.Spawn(frame, frame.Config.Recall);
        frame.Destroy(Abilities.RecallProjectile);
        Abilities.RecallProjectile = effect;
        frame.Events.PlayCommonSfx(Entity, CommonSfxType.Recall);
        return true;
    }

    /// <summary>Ends an interrupted recall, or brings the hero home at the end of a recall.</summary>
    public void UpdateRecall()
    {
        if (!Unit.IsBackToCity && Unit.BackToCityTime > 0)
        {
            frame.Destroy(Abilities.RecallProjectile);
            frame.Events.StopRecallSfx(Entity);
            Unit.BackToCityTime = 0;
        }
        if (!Unit.IsBackToCity || Unit.BackToCityTime > 0) return;
        Unit.IsBackToCity = false;
        Unit.PlaceAtSpawn(frame, Entity);
    }
}

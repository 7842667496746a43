using Velmora.Simulation;

namespace Velmora.Tools;

/// <summary>Whose shield holds how much of what protects a hero. A blow uses up first what would end first.</summary>
sealed class ShieldBook
{
    List<(EntityRef Item, Fp Left)>? shares;

    /// <summary>What has gone in the last tick though nobody struck: more than was left of the shields that ended.</summary>
    public Fp Stolen(Cat cat)
    {
        bool isOpen = shares != null;
        shares ??= [];
        Fp expected = cat.Was.BaseStats.Shield.Value;
        for (int i = shares.Count - 1; i >= 0; i--)
        {
            if (cat.Witness.Lent.Exists(loan => loan.Item == shares[i].Item)) continue;
            expected -= shares[i].Left;
            shares.RemoveAt(i);
        }
        foreach (var loan in cat.Witness.Lent.Where(loan => loan.To == cat.Entity && loan.IsShield).OrderBy(static loan => loan.Left))
        {
            if (shares.Exists(share => share.Item == loan.Item)) continue;
            if (isOpen) expected += loan.Effect.Stats.Accumulated;
            shares.Add((loan.Item, loan.Effect.Stats.Accumulated));
        }
        Fp missing = FpMath.Max(0, expected - cat.Now.BaseStats.Shield.Value);
        Use(missing);
        return cat.IsStruck ? 0 : missing;
    }

    void Use(Fp amount)
    {
        for (int i = 0; i < shares!.Count && amount > 0; i++)
        {
            Fp used = FpMath.Min(amount, shares[i].Left);
            shares[i] = shares[i] with { Left = shares[i].Left - used };
            amount -= used;
        }
    }
}

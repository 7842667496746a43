using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>Shows a hero whose passive skill makes it grow with every hundred points of health.</summary>
public sealed class GolemGrowView : PolledStateView<Fp>
{
    /// <summary>Scale of the hero before it grows.</summary>
    const float animScale = 1;

    /// <summary>Above the first scale, growth counts half. At this point, the scale jumps from 2.6 to 2.8.</summary>
    const float SlowGrowthScale = 2.6f, SlowGrowthBase = 2.2f;

    /// <summary>How far the pictures are prepared in advance.</summary>
    const float NextSizeFactor = 1.2f;

    public static bool IsFor(EntityView view) =>
        view.Has<PassiveAbility>() && view.Get<PassiveAbility>().Passive.Field == PassiveAbilityData.GROW;

    /// <summary>Returns how much the hero has grown, relative to its normal size.</summary>
    protected override Fp? Read()
    {
        if (!IsFor(View)) return null;
        var grow = View.Get<PassiveAbility>().Passive.Grow;
        return grow.ShapeAddition * grow.Layers;
    }

    protected override void Show(Fp growth, bool hasJustChanged)
    {
        float scale = animScale + growth.ToFloat();
        if (scale > SlowGrowthScale) scale = (scale - SlowGrowthBase) * .5f + SlowGrowthScale;
        View.LookScale = EntityView.HeroScale * scale;
        // Prepares the pictures of the next size, because drawing them all at once would delay a rendered frame.
        float nextScale = View.LookScale * NextSizeFactor;
        App.Prerenderer.PrepareLook(View.ClipPlayer!.Puppet, nextScale * View.World.DefaultUnit / World.PixelsPerUnit);
    }
}

using Velmora.Client.Core;
using Velmora.Sim;

namespace Velmora.Client.Match;

/// <summary>Which components a match and its units are made of: one line for each.</summary>
static class MatchParts
{
    /// <summary>What exists once: controls, panels, sounds of the whole match.</summary>
    public static void AttachTo(GameScene scene)
    {
        scene.Canvas.Attach(new InputManager());
        scene.Canvas.Attach(new LocalInputNew());
        scene.Canvas.Find("CanvasHealthBar").Attach(new FloatingNumbers());
        scene.Canvas.Attach(new AnnounceManager());
        scene.Canvas.Attach(new LoopPlaybackClip { LobbyBgmClips = [] });
        scene.World.Attach(new Ear());
    }

    /// <summary>What a unit or skill object shows and plays. Its frame and components exist when this is called.</summary>
    public static void AttachTo(EntityView view)
    {
        view.Attach(new FogOfWarClient());
        if (view.Has<CharacterData>())
        {
            view.Attach(new AnimationSystem());
            view.Attach(new CharacterUIMain());
            view.Attach(new StateEffects());
            view.Attach(new HitSounds());
            if (view.Has<PlayerData>() || view.Has<TowerData>()) view.Attach(new CharacterSound());
        }
        if (view.Has<PlayerData>())
        {
            view.Attach(new PlayCommonSfx());
            view.Attach(new GoldEffect());
        }
        if (view is not PooledEntityView) return;
        view.Attach(new EffectManager());
        view.Attach(new ItemRotation());
        view.Attach(new ItemBezierCurve());
        view.Attach(new TankShell());
        view.Attach(new Jump());
        view.Attach(new ChainItem());
        view.Attach(new AutoSwitchAnimation());
    }
}

using Velmora.Screen.Motion;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The cat that pops up over a hero and shows what his player feels: twice, with a breath between.</summary>
public sealed class CatManager : Component
{
    const float Size = .26f, PopIn = .2f, PopOut = .3f, Away = .8f, Above = .35f;
    const int IdleFrames = 8;

    static readonly string[] catAnimNames =
        ["angry", "Arrogant", "cheers", "cry", "cute", "despise", "dissapointed", "encourage", "love", "questioning", "scared"];

    readonly FogOfWarClient? fowClient;
    readonly EntityView hero;
    readonly string feeling;
    Vector2 from, to, at;
    bool isVisibleForLocals = true, isOpen;
    int frameNumber, ends;

    EntityView View => (EntityView)Node;
    SpriteClipPlayer Clip => View.Player!;

    CatManager(EntityView hero, string feeling) => (this.hero, this.feeling, fowClient) = (hero, feeling, hero.Component<FogOfWarClient>());

    /// <summary>Shows a feeling over a hero. What has no picture is not shown.</summary>
    public static void Show(EntityRef hero, int emoticon)
    {
        int index = emoticon % 100;
        string look = emoticon < 100 ? "puppets/cat" : "puppets/cat_" + emoticon / 100;             // each pack has its own
        if ((uint)index >= catAnimNames.Length || GameManager.GetEntityTransform(hero) is not { } view || !view.Scene!.App.Looks.Exists(look)) return;
        var cat = view.World.Add(new EntityView(EntityRef.None, null)
            { Player = new SpriteClipPlayer(view.Scene.App.Looks.Get(look)), LookScale = 0, SortingOffset = 1, HasShadow = false });
        cat.Attach(new CatManager(view, catAnimNames[index])).Init();
    }

    void Init()
    {
        // To the left of the hero, as his own side sees it.
        int side = hero.Has<CharacterData>() && hero.Get<CharacterData>().TeamID == 1 && GameManager.GetLocalEntityTeamID() == 1 ? -1 : 1;
        float top = hero.Top / World.PixelsOfUnit;
        (from, to) = (new(side * .05f, top - 1), new(side * -Away, top + Above));
        Clip.Play("idle", 1);
        App.Tweens.Run(this, PopIn, Grow, Ease.OutBack, then: Begin);
    }

    void Grow(float share) => (View.LookScale, at) = (Size * Math.Max(0, share), Vector2.Lerp(from, to, share));

    void Begin()
    {
        isOpen = true;
        isVisibleForLocals = IsSeen;
        Clip.Play(feeling, loops: false);
    }

    bool IsSeen => fowClient?.IsVisibleForLocals() != false;

    protected override void OnUpdate(float time)
    {
        if (hero.IsDestroyed)
        {
            View.Destroy();
            return;
        }
        (View.Ground, View.Height) = (hero.Ground + new Vector2(at.X, 0), at.Y + hero.Height);
        View.LookAlpha = IsSeen ? 1 : 0;
        if (!isVisibleForLocals)
        {
            CatchUp();
            return;
        }
        Clip.Update(time);
        if (isOpen && Clip.IsEnded) Next();
    }

    void Next()
    {
        ends++;
        if (ends == 1) Clip.Play("idle", loops: false);
        else if (ends == 2) Clip.Play(feeling, loops: false);
        else
        {
            isOpen = false;
            App.Tweens.Run(this, PopOut, t => Grow(1 - t), Ease.InBack, then: View.Destroy);
        }
    }

    /// <summary>Who comes out of the fog shows what he would have come to meanwhile: two pictures for a frame, the first ones idle.</summary>
    void CatchUp()
    {
        frameNumber++;
        if (!IsSeen) return;
        isVisibleForLocals = true;
        int frame = frameNumber / 2;
        if (frame < IdleFrames) Clip.Play("idle", frame, false);
        else
        {
            Clip.Play(feeling, frame - IdleFrames, false);
            if (frame - IdleFrames >= Clip.FrameCount - 1) View.Destroy();
        }
    }

    protected override void OnDestroy() => App.Tweens.Kill(this);
}

using Velmora.Screen.Motion;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>The cat of an emoticon. It pops up beside a hero and plays its clip twice, with a pause between.</summary>
public sealed class EmoticonCat : Component
{
    const float Size = .26f, PopIn = .2f, PopOut = .3f, Away = .8f, Above = .35f;
    const int IdleFrames = 8;

    readonly FogOfWarClient? fowClient;
    readonly EntityView hero;
    readonly string clip;
    Vector2 from, to, at;
    bool isVisibleForLocals = true, isOpen;
    int frameNumber, ends;

    EntityView View => (EntityView)Node;
    SpriteClipPlayer Clip => View.ClipPlayer!;

    EmoticonCat(EntityView hero, string clip) =>
        (this.hero, this.clip, fowClient) = (hero, clip, hero.GetComponent<FogOfWarClient>());

    /// <summary>Shows an emoticon beside a hero. Emoticons that this version doesn't know are ignored.</summary>
    public static void Show(EntityRef hero, int emoticon)
    {
        if (EmoticonList.GetEmoticonInfo(emoticon) is not { } info
            || GameManager.GetEntityTransform(hero) is not { } view) return;
        string[] shown = info.icon.Split('/', ':');                 // cat/LOOK:CLIP:FRAME
        var cat = view.World.Add(new EntityView(EntityRef.None, null)
            { ClipPlayer = new SpriteClipPlayer(view.Scene!.App.PuppetFiles.Get("puppets/" + shown[1])), LookScale = 0,
                SortingOffset = 1, HasShadow = false });
        cat.Attach(new EmoticonCat(view, shown[2])).Init();
    }

    void Init()
    {
        // To the left of the hero, as the hero's own team sees it.
        int side = hero.Has<CharacterData>() && hero.Get<CharacterData>().TeamID == 1
            && GameManager.GetLocalEntityTeamID() == 1 ? -1 : 1;
        float top = hero.Top / World.PixelsPerUnit;
        (from, to) = (new(side * .05f, top - 1), new(side * -Away, top + Above));
        Clip.Play("idle", 1);
        App.Tweens.Run(this, PopIn, Grow, Ease.OutBack, then: Begin);
    }

    void Grow(float share) => (View.LookScale, at) = (Size * Math.Max(0, share), Vector2.Lerp(from, to, share));

    void Begin()
    {
        isOpen = true;
        isVisibleForLocals = IsSeen;
        Clip.Play(clip, loops: false);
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
        else if (ends == 2) Clip.Play(clip, loops: false);
        else
        {
            isOpen = false;
            App.Tweens.Run(this, PopOut, t => Grow(1 - t), Ease.InBack, then: View.Destroy);
        }
    }

    /// <summary>
    /// When the hero comes out of the fog, continues the clip where it would be by now: one clip frame for two rendered
    /// frames, after some idle ones.
    /// </summary>
    void CatchUp()
    {
        frameNumber++;
        if (!IsSeen) return;
        isVisibleForLocals = true;
        int frame = frameNumber / 2;
        if (frame < IdleFrames) Clip.Play("idle", frame, false);
        else
        {
            Clip.Play(clip, frame - IdleFrames, false);
            if (frame - IdleFrames >= Clip.FrameCount - 1) View.Destroy();
        }
    }

    protected override void OnDestroy() => App.Tweens.Kill(this);
}

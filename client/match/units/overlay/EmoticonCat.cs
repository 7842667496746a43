using Velmora.Screen.Motion;
using Velmora.Screen.Puppets;
using Velmora.Sim;
using Velmora.Engine;

namespace Velmora.Client.Match;

/// <summary>
/// The cat of an emoticon. It pops up beside a hero and plays its clip twice, with a pause in between.
/// </summary>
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

    EmoticonCat(EntityView hero, string clip)
    {
        this.hero = hero;
        this.clip = clip;
        fowClient = hero.GetComponent<FogOfWarClient>();
    }

    /// <summary>Shows an emoticon beside a hero. Emoticons that this version doesn't know are ignored.</summary>
    public static void Show(EntityRef hero, int emoticon)
    {
        if (EmoticonList.GetEmoticonInfo(emoticon) is not { } info) return;
        if (GameManager.GetEntityTransform(hero) is not { } view) return;
        string[] shown = info.icon.Split('/', ':');                 // cat/LOOK:CLIP:FRAME
        var puppet = view.Scene!.App.PuppetFiles.Get("puppets/" + shown[1]);
        var cat = view.World.Add(new EntityView(EntityRef.None, null)
        {
            ClipPlayer = new SpriteClipPlayer(puppet), LookScale = 0, SortingOffset = 1, HasShadow = false,
        });
        cat.Attach(new EmoticonCat(view, shown[2])).Init();
    }

    void Init()
    {
        // To the left of the hero, as the hero's own team sees it.
        bool isMirrored = hero.Has<CharacterData>() && hero.Get<CharacterData>().TeamID == 1
            && GameManager.GetLocalEntityTeamID() == 1;
        int side = isMirrored ? -1 : 1;
        float top = hero.Top / World.PixelsPerUnit;
        from = new(side * .05f, top - 1);
        to = new(side * -Away, top + Above);
        Clip.Play("idle", 1);
        App.Tweens.Run(this, PopIn, Grow, Ease.OutBack, then: Begin);
    }

    void Grow(float share)
    {
        View.LookScale = Size * Math.Max(0, share);
        at = Vector2.Lerp(from, to, share);
    }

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
        View.Ground = hero.Ground + new Vector2(at.X, 0);
        View.Height = at.Y + hero.Height;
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
    /// If the hero was in the fog when the emoticon began, shows the clip as soon as the hero is visible. It starts at
    /// the frame that it would have reached: some idle frames, then one frame for every two rendered frames.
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

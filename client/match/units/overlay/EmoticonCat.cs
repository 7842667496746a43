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
    const float Size = .26f, PopIn = .2f, PopOut = .3f, SideOffset = .8f, HeightOffset = .35f;
    const int IdleFrames = 8;

    readonly FogOfWarClient? fowClient;                 // the hero's fog-of-war component
    readonly EntityView hero;
    readonly string clip;
    Vector2 startOffset, endOffset, offset;
    bool isVisibleForLocals = true;                     // false if the fog hid the hero when the cat popped up
    bool isOpen;                                        // whether the cat has popped up and plays its clips
    int frameNumber;                                    // rendered frames for which the fog has hidden the cat
    int endedClips;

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
        string[] iconParts = info.icon.Split('/', ':');                 // cat/LOOK:CLIP:FRAME
        var puppet = view.Scene!.App.PuppetFiles.Get("puppets/" + iconParts[1]);
        var cat = view.World.Add(new EntityView(EntityRef.None, null)
        {
            ClipPlayer = new SpriteClipPlayer(puppet), LookScale = Size, ArrivedShare = 0, SortingOffset = 1,
            HasShadow = false,
        });
        cat.Attach(new EmoticonCat(view, iconParts[2])).Init();
    }

    void Init()
    {
        // To the left of the hero, as the hero's own team sees it.
        bool isMirrored = hero.Has<CharacterData>() && hero.Get<CharacterData>().TeamID == 1
            && GameManager.GetLocalEntityTeamID() == 1;
        int side = isMirrored ? -1 : 1;
        float top = hero.BarTop / World.PixelsPerUnit;
        startOffset = new(side * .05f, top - 1);
        endOffset = new(side * -SideOffset, top + HeightOffset);
        Clip.Play("idle", 1);
        App.Tweens.Run(this, PopIn, Grow, Ease.OutBack, onEnd: PlayEmoticon);
    }

    void Grow(float share)
    {
        View.ArrivedShare = Math.Max(0, share);
        offset = Vector2.Lerp(startOffset, endOffset, share);
    }

    void PlayEmoticon()
    {
        isOpen = true;
        isVisibleForLocals = IsHeroVisible;
        Clip.Play(clip, loops: false);
    }

    bool IsHeroVisible => fowClient?.IsVisibleForLocals() != false;

    protected override void OnUpdate(float time)
    {
        if (hero.IsDestroyed)
        {
            View.Destroy();
            return;
        }
        View.Ground = hero.Ground + new Vector2(offset.X, 0);
        View.Height = offset.Y + hero.Height;
        View.LookAlpha = IsHeroVisible ? 1 : 0;
        if (!isVisibleForLocals)
        {
            CatchUp();
            return;
        }
        Clip.Update(time);
        if (isOpen && Clip.IsEnded) PlayNextClip();
    }

    void PlayNextClip()
    {
        endedClips++;
        if (endedClips == 1) Clip.Play("idle", loops: false);
        else if (endedClips == 2) Clip.Play(clip, loops: false);
        else
        {
            isOpen = false;
            App.Tweens.Run(this, PopOut, t => Grow(1 - t), Ease.InBack, onEnd: View.Destroy);
        }
    }

    /// <summary>
    /// If the hero was in the fog when the emoticon began, shows the clip as soon as the hero is visible. The clip
    /// starts at the frame that it would have reached. Each frame lasts for two rendered frames, and some idle frames
    /// come first.
    /// </summary>
    void CatchUp()
    {
        frameNumber++;
        if (!IsHeroVisible) return;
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

/*
 * Puts skill objects into a small arena and checks what ends them, who owns them, how they grow
 * and turn, and whether their memory comes back. Most tests register a prototype as JSON text with
 * Define, put it into play with Shoot, advance the simulation with Arena.Run and then read the
 * frame. State that an object should react to has to be set before the run that follows.
 */
using Velmora.Engine;

namespace Velmora.Sim.Tests.Objects;

public sealed class SkillObjectTests : SkillObjectTestBase
{
    [Fact]
    public void Destroyed_skill_objects_free_all_their_lists()
    {
        const string spawnFields = """ "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] """;
        Define("rich", $$"""
            { "TIMEDDESTROY": { "Timeout": 0.05, {{spawnFields}} } }, { "INSTANTIATEONTOUCH": { {{spawnFields}} } },
            { "APPLYONTIME": { {{spawnFields}} } }, { "RANDOMINSTANTIATION": { {{spawnFields}} } }
            """, $$"""{ "TRIGGERMARK": { {{spawnFields}} } }""", """
            , "entityCount": { "MULTIENTITY": {
                "Interval": 1, "StartInterval": 1, "ProjectilePrototype": ["ball"], "Datas": [{}] } }
            """);
        int usedHeap = 0;
        for (int round = 0; round < 20; round++)
        {
            for (int i = 0; i < 20; i++) Shoot("rich", Opponent);
            Arena.Run(5);
            foreach (var entity in FindObjects()) Frame.Destroy(entity);
            Arena.Run();
            // The second round sets the baseline, so memory claimed for good on first use doesn't
            // count. The 18 later rounds of 20 shots must end on the same number; one list left
            // behind per object would raise it.
            if (round == 1) usedHeap = Frame.Heap.UsedBytes;
        }
        Assert.Equal(usedHeap, Frame.Heap.UsedBytes);
    }

    [Fact]
    public void Skill_object_on_the_map_is_its_own_owner()
    {
        Define("well", """{ "APPLYONTOUCH": { "Conditions": "SameTeam" } }""", """{ "STATS": { "Value": -5 } }""");
        // Created directly instead of through Shoot, so no shooter is named and Owner must come
        // out as the object itself.
        var well = Frame.Create(new AssetRef<EntityPrototype>(AssetId.Of("well")));
        Frame.Get<ItemData>(well).TeamID = 1;
        Frame.Get<Transform2D>(well).Position = PositionOf(Opponent);
        Arena.Run(4);
        Assert.Equal((well, 5), (Item(well).Owner, GetHealthLost(Opponent)));
    }

    [Theory]
    [InlineData(PlayerState.Stunned, false, false)]
    [InlineData(PlayerState.Silenced, false, true)]
    [InlineData(PlayerState.Stunned, true, true)]
    public void Stun_ends_the_skill_object_of_an_interruptible_ability_but_not_that_of_equipment(PlayerState state,
        bool isFromEquipment, bool survives)
    {
        var ball = Shoot("ball", Opponent, skillObject: new() { IsEquipSkill = isFromEquipment });
        ref var ability = ref Frame.Open(Frame.Get<Abilities>(Hero).Abilitys)[0];
        ability.IsInterruptEntity = true;
        ability.AnimationPlayTime = 1;
        Arena.Unit(Hero).PlayerState = state;
        Arena.Unit(Hero).StateTime = 1;
        Arena.Run();
        Assert.Equal(survives, Frame.Exists(ball));
    }

    [Fact]
    public void Hit_that_ends_the_match_also_removes_its_own_skill_object()
    {
        // The timer, the effect and SPURTING all name ball as a further object, so a match that
        // ends in mid-hit has several chances to leave one behind.
        Define("blow", """
            { "APPLYWHENCLOSE": { "Distance": 50, "Conditions": "Destroy" } },
            { "TIMEDDESTROY": { "ProjectileDatas": [{ "ProjectilePrototype": "ball" }] } }
            """, """
            { "STATS": { "Value": -5000, "RecoveryEffect": "ball" } },
            { "SPURTING": { "ProjectilePrototype": "ball", "SpurtingRange": 20 } }
            """);
        var palace = Arena.AddTower(1, 9, 0, isBase: true);
        Shoot("ball", Opponent);
        Shoot("blow", palace, skillObject: new() { IsValidForTower = true });
        Arena.Run(3);
        Assert.Equal(GamePlayStatus.Finished, Frame.Global.Status);
        Assert.Empty(FindObjects());
    }

    [Fact]
    public void Growing_collider_gets_larger_every_second()
    {
        var ball = Shoot("ball");
        Frame.Add(ball, new GrowCollider { GrowthRate = 2 });
        Arena.Run(60);
        AssertNear(2.5, Frame.Get<PhysicsCollider2D>(ball).Radius);
    }

    [Fact]
    public void Direction_of_an_arc_turns_gradually()
    {
        FpVec2 right = new(2, 0), up = new(0, 3);
        Assert.Equal(up, ItemData.ChangeOrientation(100, right, up));
        // A partial turn mixes the two unit vectors: 10 of 90 degrees gives 8/9 of (1, 0) plus 1/9
        // of (0, 1). A completed turn returns the wanted vector with its own length, here 3.
        AssertNear(8.0 / 9, 1.0 / 9, ItemData.ChangeOrientation(10, right, up));
        // Angles above 90 degrees count as 90, so 10 degrees are a ninth of the turn.
        AssertNear(7.0 / 9, 0, ItemData.ChangeOrientation(10, right, -right));
        // Swapping the ends must not flip the arc to y = -0.67.
        AssertNear(2, 0.67, ItemData.GetThirdPointPos(new(0, 0), new(4, 0), Fp.Half, Fp.Half));
        AssertNear(2, 0.67, ItemData.GetThirdPointPos(new(4, 0), new(0, 0), Fp.Half, Fp.Half));
    }
}

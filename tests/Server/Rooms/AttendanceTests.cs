/*
 * Checks on a clock moved by hand that a member reported by Lose is gone sooner than one merely
 * announced by Expect.
 */
namespace Velmora.Server.Tests;

public sealed class AttendanceTests
{
    [Fact]
    public void Whose_server_has_died_has_longer_to_come_back_than_who_has_hung_up()
    {
        var clock = new Clock();
        var attendance = new Attendance(clock);
        Member here = new() { User = "mimi", Run = 1 }, elsewhere = new() { User = "tom", Run = 2 };
        attendance.Hear(new("eu", "1.3.0", "Mimi", here.Program, here.Run));
        attendance.Lose(here.User);
        attendance.Expect(elsewhere);
        Assert.True(attendance.IsLost(here) && attendance.IsLost(elsewhere));           // both may sit down at another client
        clock.Passed += TimeSpan.FromSeconds(8);
        Assert.True(attendance.IsGone(here));
        Assert.False(attendance.IsGone(elsewhere));
        // The steps add up: the first checks see 8 seconds, this one 16, so the longer limit must
        // lie between them.
        clock.Passed += TimeSpan.FromSeconds(8);
        Assert.True(attendance.IsGone(elsewhere));
    }
}

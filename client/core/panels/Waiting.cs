namespace Velmora.Client.Core;

/// <summary>What a player sees while an answer is on its way.</summary>
public static class Waiting
{
    const float Patience = .3f;

    /// <summary>A tap starts something that the server answers. Until then the button is grey, so a second tap does nothing.</summary>
    public static void OnTap(this Widget button, Func<Task> work) => button.Clicked += () => _ = Cloud.Alone(async () =>
    {
        button.Busy = true;
        try { await work(); }
        finally { button.Busy = false; }
    });

    /// <summary>Something without which the panel can't go on: after a moment a cat walks over a shade that takes all touches.</summary>
    public static async Task<T> For<T>(Node panel, Task<T> answer)
    {
        if (panel.Scene?.App is not { } app) return await answer;                          // its screen has closed meanwhile
        var veil = new Node { Size = Stage.Design, Drawn = Stage.Design, Grow = Vector2.One };
        app.Calls.After(veil, Patience, () =>
        {
            if (panel.IsDestroyed) return;
            panel.Add(veil).Add(app.Screens.Part("dialogs", "waiting"));
            Figure.InPlaceOf(veil.Find<Widget>("walker"), app.Looks.Get("puppets/cat"), "walk");
        });
        try { return await answer; }
        finally
        {
            app.Calls.Cancel(veil);
            veil.Destroy();
        }
    }

    public static Task For(Node panel, Task answer) => For(panel, Then(answer));

    static async Task<bool> Then(Task task)
    {
        await task;
        return true;
    }
}

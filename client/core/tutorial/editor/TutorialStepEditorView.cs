namespace Velmora.Client.Core;

/// <summary>One step of a script, to be changed. A row shows other steps when the list moves.</summary>
public sealed class TutorialStepEditorView : Component
{
    TextField target = null!, text = null!;
    Toggle isClickable = null!, isReplacingNextButton = null!;
    int index = -1;

    public required Action<int, TutorialStep> Changed { get; init; }

    protected override void OnCreate()
    {
        (target, text) = (new(Node.Find<Widget>("TargetObjInput")), new(Node.Find<Widget>("TextInput")));
        (isClickable, isReplacingNextButton) = (Switch("isClickable"), Switch("isReplacingNextButton"));
        target.Changed += _ => Tell();
        text.Changed += _ => Tell();
        isClickable.Changed += _ => Tell();
        isReplacingNextButton.Changed += _ => Tell();
    }

    Toggle Switch(string id) => new(Node.Find<Widget>(id), Node.Find(id).Find<Widget>("switch"));

    void Tell() => Changed(index, new(target.Text, text.Text, isClickable.IsOn, isReplacingNextButton.IsOn));

    public void Show(int number, in TutorialStep step)
    {
        if (number != index) App.Stage.SetFocus(null);         // what is typed belongs to the step that was here
        index = number;
        Node.Find<Widget>("number").Text = number.ToString();
        target.Set(step.target_obj);
        text.Set(step.text);
        isClickable.Set(step.isClickable, silent: true);
        isReplacingNextButton.Set(step.isReplacingNextButton, silent: true);
    }
}

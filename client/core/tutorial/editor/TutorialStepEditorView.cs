namespace Velmora.Client.Core;

/// <summary>A list row that edits one step of a script. When the list scrolls, the row shows another step.</summary>
public sealed class TutorialStepEditorView : Component
{
    TextField target = null!, text = null!;
    Toggle isClickable = null!, isReplacingNextButton = null!;
    int index = -1;

    public required Action<int, TutorialStep> Changed { get; init; }

    protected override void OnCreate()
    {
        (target, text) = (new(Node.Find<Widget>("TargetObjInput")), new(Node.Find<Widget>("TextInput")));
        (isClickable, isReplacingNextButton) = (FindToggle("isClickable"), FindToggle("isReplacingNextButton"));
        target.Changed += _ => NotifyChanged();
        text.Changed += _ => NotifyChanged();
        isClickable.Changed += _ => NotifyChanged();
        isReplacingNextButton.Changed += _ => NotifyChanged();
    }

    Toggle FindToggle(string id) => new(Node.Find<Widget>(id), Node.Find(id).Find<Widget>("switch"));

    void NotifyChanged() => Changed(index, new(target.Text, text.Text, isClickable.IsOn, isReplacingNextButton.IsOn));

    public void Show(int number, in TutorialStep step)
    {
        // The text in the focused field belongs to the previous step.
        if (number != index) App.Stage.SetFocus(null);
        index = number;
        Node.Find<Widget>("number").Text = number.ToString();
        target.Set(step.target_obj);
        text.Set(step.text);
        isClickable.Set(step.isClickable, silent: true);
        isReplacingNextButton.Set(step.isReplacingNextButton, silent: true);
    }
}

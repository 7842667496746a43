namespace Velmora.Client.Profile;

/// <summary>
/// Lets the player change their name: asks for a new name, checks it, takes the payment and saves the name.
/// </summary>
static class NickName
{
    static UserManager Player => UserManager.Instance;
    static TapDataStorage Store => TapDataStorage.Instance;

    /// <param name="onChanged">called when the player has the new name</param>
    /// <param name="isFirst">
    /// whether the player has a generated name. If so, a free change needs no confirmation
    /// </param>
    public static void Open(Scene scene, Action onChanged, bool isFirst = false)
    {
        NewNameView.GetOrCreate(scene).Open(isFirst ? "怎么称呼你？" : "修改昵称", Player.UserName,
            name => Change(scene, name, onChanged, isFirst), filter: Filter);
    }

    /// <summary>
    /// Returns what remains of a name while the player types it: plus signs and surplus characters are removed.
    /// </summary>
    static string Filter(string typedName) => PlayerName.TruncateWhileTyping(typedName.Replace("+", ""));

    /// <returns>whether the dialog can close</returns>
    static async Task<bool> Change(Scene scene, string typedName, Action onChanged, bool isFirst)
    {
        string name = typedName.Trim();
        var isDialogOpen = NewNameView.GetOrCreate(scene).TrackQuestion();
        if (string.IsNullOrWhiteSpace(typedName)) return Reject("昵称不可为空，请重新输入");
        if (!PlayerName.IsReadable(typedName)) return Reject("请输入汉字，字母或数字");
        if (PlayerName.FindProblem(name) is { } error) return Reject(error);
        // The filter shows a message if it rejects the name.
        if (SensitiveWordsManager.Instance?.StringCheckAndReplace(name) == "") return false;
        if (name == Player.UserName) return true;
        try
        {
            if (await Store.IsDuplicateName(name)) return Reject("名字重复，换一个试试");
        }
        catch (CloudException exception)
        {
            Cloud.Log(exception);
            return Reject(ErrorTexts.GetMessage(exception.Code));
        }
        if (!isDialogOpen()) return true;
        bool isFree = Player.ChangeNameCount < Player.FreeChangeNameCount;
        if (!isFirst || !isFree)
        {
            string question = isFree ? "是否修改昵称 本次免费" : "是否花费{renaming}点券修改昵称";
            bool isConfirmed = await PopUpUI.GetOrCreate(scene).Confirm("修改昵称", question, "确定", "取消");
            if (!isConfirmed) return true;
        }
        if (!isFree && Player.Voucher < Rename.Cost)
        {
            Reject(Outcome.InsufficientBalance.GetFailureText(FailureTexts.Name));
            return true;
        }
        var (outcome, _) = await Store.Execute(new Rename(name, isFree ? 0 : Rename.Cost), Rename.Classes);
        if (outcome != Outcome.Done)
        {
            Reject(outcome.GetFailureText(FailureTexts.Name));
            // If another player has the name, the dialog stays open.
            return outcome != Outcome.AlreadyDone;
        }
        if (scene.IsLoaded) onChanged();
        return true;

        bool Reject(string reason)
        {
            MessagesUI.AddTo(scene).AddMessage(reason, "", MessageLevel.None);
            return false;
        }
    }
}

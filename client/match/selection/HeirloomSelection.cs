using Velmora.Client.Heroes;

namespace Velmora.Client.Match;

/// <summary>
/// Lets the player choose the heirlooms for the hero. Players arrange their heirlooms in sets, which are called
/// "inherit pages" in names.
/// </summary>
public sealed partial class CharacterSelectionManager
{
    [Id] readonly Widget inheritPageObj = null!;                // the button that shows the current set
    [Id] readonly Widget inheritPageLevelTxt = null!, inheritPageNameTxt = null!;

    string HeroName => heroes[CurrentHeroIndex].Info.HeroName;

    void CreateHeirloomSelection()
    {
        inheritPageObj.Visible = false;
        var selection = new InheritPageSelection(() => records.GetHeirloomSet(HeroName), ChangeHeroInheritPage,
            UpdateInheritPageInfo);
        var pages = AddWindow("InheritPageSelection", selection);
        inheritPageObj.Clicked += pages.SetActive;
    }

    void ChangeHeroInheritPage(int page)
    {
        records.SelectHeirloomSet(HeroName, page);
        UpdateInheritPageInfo();
    }

    void UpdateInheritPageInfo()
    {
        // Without heirlooms, all sets are empty.
        inheritPageObj.Visible = Player.Heirlooms.inheritPageInfos.Count > 0
            && Player.Heirlooms.infos.Count > 0;
        if (!inheritPageObj.Visible) return;
        var page = Player.Heirlooms.inheritPageInfos[records.GetHeirloomSet(HeroName)];
        inheritPageLevelTxt.Text = InheritPageItems.FormatLevel(page);
        inheritPageNameTxt.Text = HeirloomSets.GetName(page);
    }
}

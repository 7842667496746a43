namespace Velmora.Client.Core;

/// <summary>
/// The rows of a list. Hidden rows are reused instead of creating new ones. To fill the list, call <see
/// cref="PutAll"/>, then <see cref="Get"/> for each row, show it and fill it.
/// </summary>
public sealed class GameObjectPoolData
{
    public bool isInit;

    /// <summary>Creates a row.</summary>
    public Func<Node>? template;
    public Node? parent;

    /// <summary>All rows, in the order in which they were created.</summary>
    public readonly List<Node> pool = [];

    /// <param name="template">creates a row</param>
    public void Init(Func<Node> template, Node parent, int count)
    {
        isInit = true;
        this.template = template;
        this.parent = parent;
        for (int i = 0; i < count; i++) CreateRow();
    }

    /// <summary>Returns the first hidden row, or a new one. Show the row before the next call.</summary>
    public Node Get()
    {
        foreach (var item in pool) if (!item.Visible) return item;
        return CreateRow();
    }

    public void Put(Node item) => item.Visible = false;

    public void PutAll()
    {
        foreach (var item in pool) item.Visible = false;
    }

    Node CreateRow()
    {
        if (!isInit) throw new InvalidOperationException("The list has no template yet: call Init first.");
        var item = parent!.Add(template!());
        item.Visible = false;
        pool.Add(item);
        return item;
    }
}

/// <summary>A <see cref="GameObjectPoolData"/> as a component.</summary>
[PartnerApi]
public sealed class GameObjectPool : Component
{
    public readonly GameObjectPoolData poolData = new();

    public void Init(Func<Node> template, Node parent, int count) => poolData.Init(template, parent, count);
    public Node Get() => poolData.Get();
    public void Put(Node item) => item.Visible = false;
    public void PutAll() => poolData.PutAll();
}

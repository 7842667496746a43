namespace Velmora.Client.Core;

/// <summary>
/// Rows made from one template and used again. A copy is free while it is hidden. To fill a list: <see cref="PutAll"/>,
/// then for each row <see cref="Get"/>, show it, fill it.
/// </summary>
public sealed class GameObjectPoolData
{
    public bool isInit;
    public Func<Node>? template;
    public Node? parent;

    /// <summary>Every copy made so far, in the order made.</summary>
    public readonly List<Node> pool = [];

    /// <param name="template">makes a copy</param>
    public void Init(Func<Node> template, Node parent, int count)
    {
        (isInit, this.template, this.parent) = (true, template, parent);
        for (int i = 0; i < count; i++) Make();
    }

    /// <summary>The first hidden copy, still hidden. Show it before asking for the next.</summary>
    public Node Get()
    {
        foreach (var item in pool) if (!item.Visible) return item;
        return Make();
    }

    public void Put(Node item) => item.Visible = false;

    public void PutAll()
    {
        foreach (var item in pool) item.Visible = false;
    }

    Node Make()
    {
        if (!isInit) throw new InvalidOperationException("The list has no template yet: call Init first.");
        var item = parent!.Add(template!());
        item.Visible = false;
        pool.Add(item);
        return item;
    }
}

/// <summary>The same on a node of a scene.</summary>
[ForPartners]
public sealed class GameObjectPool : Component
{
    public readonly GameObjectPoolData poolData = new();

    public void Init(Func<Node> template, Node parent, int count) => poolData.Init(template, parent, count);
    public Node Get() => poolData.Get();
    public void Put(Node item) => item.Visible = false;
    public void PutAll() => poolData.PutAll();
}

namespace Velmora.Engine;

/// <summary>Reports trigger contacts to the rules.</summary>
public sealed class PhysicsSystem2D : GameSystem
{
    public override void Update(Frame frame) => frame.Physics.ReportContacts();
}

public sealed partial class Physics2D
{
    // A contact is packed into one number that is easy to sort and compare. It consists of the entity with the lower
    // index, the other entity or the wall, and the reports to send.
    const int ReportBits = 2, OtherBits = 11, EntityShift = ReportBits + OtherBits;
    const int FirstWall = Frame.MaxEntities;            // entities are below it, outlines of the map from here on
    const int OtherMask = (1 << OtherBits) - 1;

    int[] contacts = new int[4096];
    int contactCount;

    internal void ReportContacts()
    {
        TakeSnapshot();
        FindContacts();
        var lastContacts = frame.Open(frame.Contacts);
        for (int i = 0, j = 0; i < contactCount; i++)
        {
            while (j < lastContacts.Count && lastContacts[j] >> ReportBits < contacts[i] >> ReportBits) j++;
            bool continues = j < lastContacts.Count && lastContacts[j] >> ReportBits == contacts[i] >> ReportBits;
            // A contact either begins or continues, so one of the two reports doesn't apply.
            contacts[i] &= ~(int)(continues ? ContactReports.Enter : ContactReports.Stay);
        }
        if (frame.Contacts.IsNone) frame.Contacts = frame.NewList<int>(256);
        lastContacts = frame.Open(frame.Contacts);
        lastContacts.Clear();
        for (int i = 0; i < contactCount; i++) lastContacts.Add(contacts[i]);
        for (int i = 0; i < contactCount; i++) Report(contacts[i]);
    }

    void FindContacts()
    {
        contactCount = 0;
        var touchedLayers = frame.Map.TouchedLayers;
        for (int i = 0; i < boxes.Count; i++)
        {
            ref readonly var body = ref bodies[i];
            if (body.Reports == ContactReports.None) continue;
            body.GetHalfSize(out long halfWidth, out long halfHeight);
            int allowedBits = PackBits(touchedLayers[body.Layer], QueryKinds.All | QueryKinds.Triggers);
            var nearbyIndexes = boxes.Overlapping(body.X - halfWidth, body.Y - halfHeight, body.X + halfWidth,
                body.Y + halfHeight, allowedBits);
            foreach (int j in nearbyIndexes)
            {
                ref readonly var other = ref bodies[j];
                // Skip the body itself, and contacts that the search around the other body finds.
                if (i == j || j < i && other.Reports != ContactReports.None) continue;
                if ((body.IsTrigger || other.IsTrigger) && body.Touches(other))
                    AddContact(bodies[Math.Min(i, j)].Entity.Index, bodies[Math.Max(i, j)].Entity.Index,
                        body.Reports | other.Reports);
            }
            if (!body.IsTrigger || body.IsBox || !AllowsWalls(allowedBits)) continue;
            hits.BeginSearch();
            frame.Map.Walls.FindNear(new(new(body.X), new(body.Y)), new(body.Radius), hits);
            foreach (ref readonly var hit in hits.SearchResults)
                AddContact(body.Entity.Index, FirstWall + hit.OutlineIndex, body.Reports);
        }
        var sortedContacts = contacts.AsSpan(0, contactCount);
        sortedContacts.Sort();
        contactCount = 0;
        foreach (int contact in sortedContacts)
        {
            // A body that touches several sides of an outline has only one contact with it.
            if (contactCount > 0 && contact == contacts[contactCount - 1]) continue;
            contacts[contactCount] = contact;
            contactCount++;
        }
    }

    void AddContact(int entity, int other, ContactReports reports)
    {
        if (contactCount == contacts.Length) Array.Resize(ref contacts, contactCount * 2);
        contacts[contactCount] = entity << EntityShift | other << ReportBits | (int)reports;
        contactCount++;
    }

    /// <summary>Reports a contact to both entities, even if only one of them asked for reports.</summary>
    void Report(int contact)
    {
        if ((contact & (int)(ContactReports.Enter | ContactReports.Stay)) == 0) return;
        bool begins = (contact & (int)ContactReports.Enter) != 0;
        var first = EntityAt(contact >> EntityShift);
        var second = EntityAt((contact >> ReportBits) & OtherMask);
        Report(first, second, begins);
        if (!second.IsNone) Report(second, first, begins);
    }

    EntityRef EntityAt(int index) => index >= FirstWall ? default : new(index, frame.VersionOf(index));

    void Report(EntityRef entity, EntityRef other, bool begins)
    {
        if (!frame.Exists(entity) || !other.IsNone && !frame.Exists(other)) return;     // removed in this tick
        var info = new TriggerInfo2D(entity, other);
        if (begins)
        {
            foreach (var system in frame.Receivers<ISignalOnTriggerEnter2D>())
                try { system.OnTriggerEnter2D(frame, info); }
                catch (Exception exception) { frame.LogSystemError(system, exception); }
        }
        else
        {
            foreach (var system in frame.Receivers<ISignalOnTrigger2D>())
                try { system.OnTrigger2D(frame, info); }
                catch (Exception exception) { frame.LogSystemError(system, exception); }
        }
    }

    /// <summary>
    /// Removes the contacts of removed entities. Otherwise a new entity with the same index would
    /// inherit them.
    /// </summary>
    void DropContactsOfRemovedEntities()
    {
        var lastContacts = frame.Open(frame.Contacts);
        int keptCount = 0;
        for (int i = 0; i < lastContacts.Count; i++)
        {
            int contact = lastContacts[i];
            int second = (contact >> ReportBits) & OtherMask;
            if (!frame.Exists(EntityAt(contact >> EntityShift))) continue;
            if (second < FirstWall && !frame.Exists(EntityAt(second))) continue;
            lastContacts[keptCount] = contact;
            keptCount++;
        }
        while (lastContacts.Count > keptCount) lastContacts.RemoveAt(lastContacts.Count - 1);
    }
}

/*
 * Keeps pages in a Map in place of an area's tables and registers a kind whose methods work on
 * that Map. A test adds pages, which stores and announces them; what the desk then does to them
 * shows in `find`.
 */
import { randomUUID } from "node:crypto";
import type { ResourceType } from "#protocol/api/resource.ts";
import type { AgentRun, ResourceDesk, ResourceFacts, ResourceKind } from "../core/resourceDesk.ts";

interface NewPage {
  organization_id: string;
  owner_id: string;
  space_id?: string;
  title?: string;
  preview?: string;
  collection_id?: string;
  parent_id?: string;
  run?: AgentRun;
}

/** Documents or tables that live in the test, registered as their real area does it. */
export function createPages(resources: ResourceDesk, type: ResourceType, more: Partial<ResourceKind> = {}) {
  const pages = new Map<string, ResourceFacts>();
  // Puts a new object in the Map, so facts read earlier stay as they were. The given values come
  // last and win over the new `updated_at`; an id that isn't there would get an entry of these
  // values alone.
  const change = (id: string, values: Partial<ResourceFacts>) =>
    void pages.set(id, { ...pages.get(id)!, updated_at: new Date().toISOString(), ...values });
  const kind: ResourceKind = {
    facts: (id) => pages.get(id),
    rename: (_who, id, title) => change(id, { title }),
    archive: (_who, id) => change(id, { status: "archived" }),
    trash: (_who, id) => change(id, { trashed_at: new Date().toISOString() }),
    restore: (_who, id) => change(id, { trashed_at: null, status: "active" }),
    move: (id, to) => change(id, to),
    remove: (id) => void pages.delete(id),
    ...more,
  };
  resources.add(type, kind);

  return {
    kind,
    find: (id: string) => pages.get(id),
    add(page: NewPage): string {
      const { collection_id, parent_id, run, title = "Page", preview = "", space_id = null, ...place } = page;
      const [id, time] = [randomUUID(), new Date().toISOString()];
      const facts = { icon: "", metadata: {}, status: "active", trashed_at: null };
      pages.set(id, {
        ...facts,
        ...place,
        type,
        id,
        space_id,
        title,
        preview,
        created_at: time,
        updated_at: time,
      });
      // Comes after the page is stored, so whoever reacts can already read its facts. The
      // collection and parent go only into this notice, not into the facts.
      resources.changed(type, id, { by: place.owner_id, change: "created", collection_id, parent_id, run });
      return id;
    },
  };
}

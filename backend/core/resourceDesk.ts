import type { Language } from "#protocol/language.ts";
import type { RewindRecord } from "#protocol/agent/timeline.ts";
import type { ResourceCard, ResourceType, ShareLink } from "#protocol/api/resource.ts";
import type { VersionPreviewData, VersionSubTask } from "#protocol/api/version.ts";

/** What decides who may do what with a resource. */
export interface ResourcePlace {
  type: ResourceType;
  id: string;
  organization_id: string;
  /** The resource's space; null in somebody's Drive. */
  space_id: string | null;
  owner_id: string;
}

export interface ResourceFacts extends ResourcePlace {
  title: string;
  icon: string;
  /** The first words, up to 300 characters. */
  preview: string;
  metadata: Record<string, unknown>;
  /** "archived" counts for everybody; what else there is, the kind alone knows. */
  status: string;
  created_at: string;
  updated_at: string;
  trashed_at: string | null;
}

/** An agent's run, and its conversation. */
export interface AgentRun {
  id: string;
  session_id: string;
}

/** What a person learns of the runs of agents that made a version. */
export interface AgentWork {
  agent_name: string;
  /** The conversation of the work; nothing where it is somebody else's. */
  conversation?: {
    agent_run_id: string;
    session_id: string;
    message_id: string | null;
    sub_tasks: VersionSubTask[];
  };
}

/** What a person is told about a resource before it goes back. */
export type RecordImpact = Omit<RewindRecord, "type">;

/** Who does something; an agent does it in its person's name. */
export interface Actor {
  userId: string;
  run?: AgentRun;
  /** What a program that works with a token can reach: it gets no further than this, wherever its person may go. */
  reach?: { spaces: readonly string[]; tables: readonly string[] };
}

/**
 * What an area does for the lists, the trash and the sharing of its resources. What changes something here changes
 * the area's own rows and open documents, at once and within the caller's transaction. The caller has asked whether it
 * may, and tells `changed` afterwards.
 */
export interface ResourceKind {
  facts(id: string): ResourceFacts | undefined;
  rename(who: Actor, id: string, title: string): void;
  archive(who: Actor, id: string): void;
  trash(who: Actor, id: string): void;
  /** Restores a resource from the archive or the trash. */
  restore(who: Actor, id: string): void;
  /** Called when the resource lies elsewhere, or belongs to somebody else. */
  move(id: string, to: Pick<ResourcePlace, "space_id" | "owner_id">): void;
  /** Removes the resource for good, with all that is kept of it. */
  remove(id: string): void;

  /** What the search finds of a resource. */
  words?(id: string): { text: string; blocks?: { id: string; text: string }[] };
  /** The card of a resource for hover cards and conversations; title and preview without it. */
  card?(who: Actor, id: string): ResourceCard;
  /**
   * What a public link shows, to people who needn't be signed in; of long ones a part, from 1. Without it there are no
   * links.
   */
  page?(id: string, link: ShareLink, part: number, language: Language): Response | Promise<Response>;
  /** Who put another resource into this one; null when it isn't there. */
  embeds?(id: string, type: ResourceType, otherId: string): string | null;
  /**
   * What runs of agents changed in such resources, and taking it back, wherever `who` may write now. `leave` are ids
   * that stay.
   */
  agents?: {
    impactOf(who: Actor, runIds: readonly string[]): RecordImpact[] | Promise<RecordImpact[]>;
    takeBack(who: Actor, runIds: readonly string[], leave?: readonly string[]): unknown;
  };
  /** How versions of such resources are kept, shown and brought back. */
  past?: {
    /** All that stands in the resource now; null where nothing ever did. */
    read(id: string): string | null;
    preview(id: string, content: string, before: string | undefined): VersionPreviewData;
    /**
     * An ordinary edit, which nobody else's window has to make way for. Keeps what stands there first; a part is added
     * to that.
     */
    restore(who: Actor, id: string, content: string, isPart: boolean): Promise<void>;
  };
  /** Prefixes of the gateway's topics about one of them: whoever loses the right to it stops hearing them. */
  topics?: readonly string[];
}

export interface ResourceChange {
  /** The person, also when an agent did it for them. */
  by: string;
  change: "created" | "updated" | "archived" | "trashed" | "restored" | "deleted";
  run?: AgentRun | undefined;
  /** The resource's folder; as it was when missing. */
  collection_id?: string | null | undefined;
  /** The page below which it stands in the tree; as it was when missing. */
  parent_id?: string | null | undefined;
}

/** Where somebody wants something new. */
export interface WantedPlace {
  organization_id: string;
  space_id: string | null;
  /** The folder of the place; null for the top. */
  collection_id: string | null;
}

export type ResourceState = "active" | "archived" | "trashed";

/** Where the areas that own documents, tables, decks and files tell what others need to know of them. */
export function createResourceDesk() {
  const kinds = new Map<ResourceType, ResourceKind>();
  return {
    /** Adds a type of resources; each area once. */
    add(type: ResourceType, kind: ResourceKind) {
      kinds.set(type, kind);
    },
    kindOf: (type: ResourceType) => kinds.get(type),
    kinds: (): ReadonlyMap<ResourceType, ResourceKind> => kinds,
    facts: (type: ResourceType, id: string) => kinds.get(type)?.facts(id),

    // ---- The resources' own area fills these in

    /**
     * Brings the resource's entry in the lists up to date, and tells the windows once that is certain. To be called
     * within the transaction that changed it. Where only the content changed: when its preview is another one, every
     * 5 seconds at most.
     */
    changed: (_type: ResourceType, _id: string, _change: ResourceChange): void => undefined,
    /** What lies in an archived or trashed project is archived or trashed itself. */
    stateOf: (_type: ResourceType, _id: string): ResourceState => "active",
    /** Where to put what took long to make: its folder or its space may have gone meanwhile, or be closed to its person. */
    placeLeft: (_userId: string, place: WantedPlace): WantedPlace => place,
    /** Archives a resource as people do it in their lists, with the pages below it. Refuses whom these refuse. */
    archive: (_who: Actor, _type: ResourceType, _id: string): void => undefined,
    trash: (_who: Actor, _type: ResourceType, _id: string): void => undefined,
    /** Restores a resource from the archive or the trash. */
    restore: (_who: Actor, _type: ResourceType, _id: string): void => undefined,
    /**
     * Puts it elsewhere or gives it to somebody else, without asking whether that is allowed. What stands below it stays
     * whose it is.
     */
    transfer: (_type: ResourceType, _id: string, _to: Pick<ResourcePlace, "space_id" | "owner_id">): void =>
      undefined,
    /**
     * Whether somebody may read a resource because it stands in a document that they read: it must really be in
     * there, and whoever put it in must still be allowed to read it.
     */
    readsWithin: (_userId: string, _documentId: string, _type: ResourceType, _id: string): boolean => false,
    /** Filled in by the chat: who these agents were, and where they worked. */
    workOf: (_userId: string, _runs: readonly AgentRun[]): AgentWork => ({ agent_name: "" }),
    /** What these runs of agents changed and still stands, over all kinds. */
    impactOf: (_who: Actor, _runIds: readonly string[]): Promise<RewindRecord[]> => Promise.resolve([]),
    /**
     * Takes it back, of these kinds or all. Answers what it was about, with the reason for each that stays, and the kinds
     * that couldn't; all others did.
     */
    takeBack: (
      _who: Actor,
      _runIds: readonly string[],
      _leave?: readonly string[],
      _kinds?: readonly ResourceType[],
    ): Promise<{ records: RewindRecord[]; failed: ResourceType[] }> =>
      Promise.resolve({ records: [], failed: [] }),
  };
}

export type ResourceDesk = ReturnType<typeof createResourceDesk>;

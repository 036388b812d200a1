import { join } from "node:path";
import type { McpReach, McpSource, McpToolSummary, McpTransport } from "#protocol/connectors/records.ts";
import { readJson, removeFolder, writePrivately } from "../core/files.ts";
import { createQueues } from "../core/queue.ts";
import { safeName } from "../core/safeName.ts";

/** A connector as it lies on the disk: the keys in its transport are masks, and the vault has them. */
export interface ConnectorRecord {
  id: string;
  /** What stands in front of the names of the connector's tools. */
  slug: string;
  name: string;
  description?: string | undefined;
  enabled: boolean;
  attachedAgentIds: string[];
  source: McpSource;
  /** The id of what other programs have set up, of which this connector was made. */
  foundId?: string;
  transport: McpTransport;
  /** Whether the vault has the connector's whole transport. */
  hasKeys: boolean;
  reach?: McpReach;
  probe?: { ok: boolean; error?: string; probedAt: string };
  /** How the server spoke last time, so that nobody has to find out again. */
  speaks?: { isLegacy: boolean; isSse: boolean } | undefined;
  /** The rights that the service has asked for since its person authorised it. */
  wantedScope?: string | undefined;
  /** Mark of what its person has read, where no box holds its program. */
  allowedLaunch?: string;
  createdAt: string;
}

/** What a connector offered when it was asked last. */
export interface Offer {
  tools: OfferedTool[];
  resources: { name: string; uri: string; description: string }[];
  prompts: { name: string; description: string; arguments: { name: string; required: boolean }[] }[];
}

export interface OfferedTool extends McpToolSummary {
  /** A mark of everything that a person's word on the tool is about. */
  fingerprint: string;
  /** The tool's parameters as the server wrote them. */
  parameters: Record<string, unknown>;
}

const NOTHING: Offer = { tools: [], resources: [], prompts: [] };

/** Each person's connectors on this computer, which stay when they sign out. */
export function createConnectorStore(people: string) {
  const inTurn = createQueues();
  const fileOf = (userId: string) => join(people, safeName(userId), "connectors.json");
  const folderOf = (userId: string, id: string) => join(people, safeName(userId), "connectors", safeName(id));
  const offers = new Map<string, Promise<Offer>>();
  const list = async (userId: string) => (await readJson<ConnectorRecord[]>(fileOf(userId))) ?? [];

  return {
    list,
    /** The connector's folder, which also holds the home of its program. */
    folderOf,

    /** Changes a person's records, one change after the other; answers what `change` does. */
    update: <Answer>(
      userId: string,
      change: (records: ConnectorRecord[]) => { records: ConnectorRecord[]; answer: Answer },
    ) =>
      inTurn(userId, async () => {
        const { records, answer } = change(await list(userId));
        await writePrivately(fileOf(userId), records);
        return answer;
      }),

    offerOf(userId: string, id: string): Promise<Offer> {
      const file = join(folderOf(userId, id), "offer.json");
      const known = offers.get(file) ?? readJson<Offer>(file).then((offer) => offer ?? NOTHING);
      offers.set(file, known);
      return known;
    },

    async keepOffer(userId: string, id: string, offer: Offer) {
      const file = join(folderOf(userId, id), "offer.json");
      await writePrivately(file, offer);
      offers.set(file, Promise.resolve(offer));
    },

    async removeFolder(userId: string, id: string) {
      const folder = folderOf(userId, id);
      offers.delete(join(folder, "offer.json"));
      await removeFolder(folder);
    },
  };
}

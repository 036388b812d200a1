/*
 * Turns what a person's connectors offer (tools, resources and prompts) into tools that an agent
 * can call. When the tools for a run are built, the enabled connectors that are attached to the
 * agent or mentioned by the person are picked, and their stored offers are loaded once; the built
 * tools keep these offers in their closures. Few offered tools become one agent tool each, many
 * are reached through a pair that searches and calls. Both ways end in the same call function,
 * which sends the fingerprint from the offer along. Failures of a connector leave here as
 * ToolFailure, in words for the model.
 */
import type { CallToolResult } from "@modelcontextprotocol/client";
import { z } from "zod";
import type { StoredMessage } from "#protocol/agent/messages.ts";
import type { ToolResult } from "#protocol/agent/toolResults.ts";
import { ChangedTool, type Connectors } from "../../connectors/connectors.ts";
import { fingerprintOf, readable } from "../../connectors/offer.ts";
import type { ConnectorRecord, Offer, OfferedTool } from "../../connectors/records.ts";
import { errorCode, messageOf } from "../../core/failure.ts";
import type { Access, RunRef, Tool, ToolJob } from "../contracts.ts";
import { ToolFailure } from "./failure.ts";
import { fitPicture } from "./fitPicture.ts";
import { keepMadePictures, keepPicture, type MadePicture } from "./pictures.ts";

/**
 * What a run brings along besides its RunRef. The messages are a function so that they are loaded
 * only if the person has an enabled connector at all.
 */
export interface CarriedBy {
  /**
   * Undefined for a run without an agent of its own: then only mentioned connectors count.
   */
  agentId: string | undefined;
  /** The conversation so far. */
  messages(): Promise<readonly StoredMessage[]>;
}

/**
 * Keeps a connector beside its offer, since a call needs the record's id and name as well as the
 * offered tool.
 */
interface Carried {
  record: ConnectorRecord;
  offer: Offer;
}

/**
 * Up to how many tools the agent gets all: above this it looks for them, or their descriptions would fill what a model
 * can hold.
 */
const MOST_TOOLS = 40;
/**
 * Cap for one answer of connector_tools. The answer also gives the total, so the model can tell
 * that there are more to look for.
 */
const MOST_FOUND = 20;

type Input = Record<string, unknown>;
/**
 * Lets any object through and keeps its keys, because the shape is described by the connector's
 * own parameters and not by a zod schema.
 */
const anything = z.looseObject({}) as z.ZodType<Input>;

/** What an agent's connectors offer it, as it was when the run began. */
export function createConnectorTools(connectors: Connectors, accounts: string) {
  // an agent works without them rather than not at all
  return (run: RunRef, by: CarriedBy): Promise<Tool[]> =>
    toolsOf(run, by).catch((error) => {
      // A rejection anywhere in toolsOf ends here. Promise.all fails as a whole, so even one offer
      // that can't be loaded leaves the run with an empty list.
      console.error("[connectors] an agent has none of its connectors:", messageOf(error));
      return [];
    });

  // Picks the connectors, loads their offers and decides between single tools and the searching
  // pair.
  async function toolsOf(run: RunRef, { agentId, messages }: CarriedBy): Promise<Tool[]> {
    const { userId } = run.session;
    // Switched-off connectors drop out first, so that neither an attachment nor a mention brings
    // them back.
    const usable = (await connectors.store.list(userId)).filter(({ enabled }) => enabled);
    if (usable.length === 0) return [];
    const mentioned = mentionedIn(run, await messages());
    // Either reason is enough. A connector attached to agent "a1" serves "a1" in each run, and
    // another agent only in a conversation that mentions it.
    const records = usable.filter(
      ({ id, attachedAgentIds }) =>
        (agentId !== undefined && attachedAgentIds.includes(agentId)) || mentioned.has(id),
    );
    // Promise.all keeps the order of the records, so tools and names are listed in the store's
    // order.
    const carried = await Promise.all(
      records.map(async (record): Promise<Carried> => ({
        record,
        offer: await connectors.store.offerOf(userId, record.id),
      })),
    );
    // The tools of all picked connectors are counted together: three connectors with 15 each make
    // 45, which is above 40, so the two searching tools replace them. Exactly 40 are still given
    // one by one.
    const own = carried.flatMap(({ record, offer }) => offer.tools.map((tool) => toolOf(record, tool)));
    // Resources and prompts don't count towards that limit, as each sort adds at most one tool,
    // however many connectors have them.
    return [
      ...(own.length > MOST_TOOLS ? searchableTools(carried) : own),
      ...resourceTools(carried.filter(({ offer }) => offer.resources.length > 0)),
      ...promptTools(carried.filter(({ offer }) => offer.prompts.length > 0)),
    ] as Tool[];
  }

  // The model sees callName, while the connector is later called by its own tool.name; mixing them
  // up would ask the connector for a name that it may not know.
  function toolOf(record: ConnectorRecord, tool: OfferedTool): Tool<Input> {
    return {
      name: tool.callName,
      description: tool.description,
      input: anything,
      parameters: tool.parameters,
      access: () => [accessOf(record, tool)],
      run: (input, job) => call(record, tool, input, job),
    };
  }

  // The one way to a connector's tool, for single tools and for use_connector_tool. It sends the
  // request, turns an error into a ToolFailure, and splits the answer into text for the model and
  // pictures to keep.
  async function call(
    { id, name: connector }: ConnectorRecord,
    tool: OfferedTool,
    input: Input,
    job: ToolJob,
  ): Promise<ToolResult> {
    // this one is for the person, unless the tool has one of its own
    const { explanation: _, ...plain } = input;
    // With input {query, explanation}, the connector gets only {query}, unless its parameters list
    // an explanation themselves. A schema without properties counts as having none.
    const hasOwn = "explanation" in ((tool.parameters.properties as object | undefined) ?? {});
    // The fingerprint says which description of the tool the model has seen. If the tool has
    // changed since, the call ends in ChangedTool, which explain puts into words.
    const request = { name: tool.name, fingerprint: tool.fingerprint, input: hasOwn ? input : plain };
    const answer = await connectors
      .callTool(job.run.session.userId, id, request, job.signal)
      .catch((error) => explain(error, connector));
    const { text, pictures } = wordsIn(answer);
    // A tool that reports its own failure still answers normally, so the catch above doesn't see
    // it. Without this check its error text would pass as a success.
    if (answer.isError)
      throw new ToolFailure("upstream_error", `"${connector}" says: ${text || "It failed."}`);
    // Only the first picture is fitted and put into the data. All of them go to keepMadePictures
    // for the presentation.
    const shown = pictures[0] && (await fitPicture(pictures[0].data));
    const { run, callId } = job;
    const made = await keepMadePictures(accounts, run.session, callId, pictures);
    // With three pictures, the first stands in the data and the text ends in "[2 more
    // picture(s)]". Without pictures both the presentation and the picture field are left out.
    return {
      success: true,
      ...(made.length > 0 && { presentation: { kind: "pictures", data: { pictures: made } } }),
      data: {
        connector,
        text: pictures.length > 1 ? `${text}\n[${pictures.length - 1} more picture(s)]` : text,
        ...(shown && { picture: await keepPicture(accounts, run.session, callId, shown) }),
      },
    };
  }

  // Stands in for the single tools when there are too many. Both returned tools share the same
  // list, so what the search names can be called as it stands.
  function searchableTools(carried: readonly Carried[]) {
    const all = carried.flatMap(({ record, offer }) => offer.tools.map((tool) => ({ record, tool })));
    // Compares callName exactly, because that is the name which the search hands out.
    const find = (name: unknown) => all.find(({ tool }) => tool.callName === name);
    const search: Tool<{ query: string }> = {
      name: "connector_tools",
      description: `Finds tools of your connectors (${carried.map(({ record }) => record.name).join(", ")}), by words of their names and descriptions. Call them by use_connector_tool.`,
      input: z.object({ query: z.string() }),
      // Searching looks only at the offers already loaded, so no connector is contacted.
      access: () => [{ kind: "object", name: "connectors", writes: false }],
      async run({ query }) {
        // Splits at any white space and drops empty pieces. A blank query gives no words, and then
        // the first 20 tools are listed without a ranking.
        const words = query.toLowerCase().split(/\s+/).filter(Boolean);
        // Ranks by how many of the words occur, not by how often. For "send mail", a tool with
        // "email_send" in its text has 2 hits and comes before one with just "mailbox", which has
        // 1.
        const found = all
          .map(({ record, tool }) => {
            // The connector's name belongs to the text, so that a search for the connector finds
            // its tools.
            const text = `${record.name} ${tool.name} ${tool.description}`.toLowerCase();
            return { tool, hits: words.filter((word) => text.includes(word)).length };
          })
          .filter(({ hits }) => hits > 0 || words.length === 0)
          .sort((one, other) => other.hits - one.hits)
          .slice(0, MOST_FOUND)
          .map(({ tool: { callName, description, parameters } }) => ({
            tool: callName,
            description,
            parameters,
          }));
        // The total counts all tools that can be searched, not just those that matched.
        return { success: true, data: { tools: found, total: all.length } };
      },
    };
    const use: Tool<{ tool: string; input?: Input | undefined }> = {
      name: "use_connector_tool",
      description: "Calls a tool that connector_tools has found.",
      input: z.object({ tool: z.string(), input: z.record(z.string(), z.unknown()).optional() }),
      // Names the access of the tool behind the name, so the decision is about that tool and not
      // about this wrapper. An unknown name counts as harmless reading, since run then fails
      // before it reaches a connector.
      access({ tool }) {
        const found = find(tool);
        return found
          ? [accessOf(found.record, found.tool)]
          : [{ kind: "object", name: "connectors", writes: false }];
      },
      // A tool without parameters may be called without input; it then gets an empty object.
      run({ tool, input = {} }, job) {
        const found = find(tool);
        if (!found)
          throw new ToolFailure(
            "resource_not_found",
            `There is no tool "${tool}". connector_tools finds them.`,
          );
        return call(found.record, found.tool, input, job);
      },
    };
    return [search, use];
  }

  // One tool for all connectors that have resources. Without a uri it lists them from the offer,
  // with one it asks the connector.
  function resourceTools(carried: readonly Carried[]) {
    if (carried.length === 0) return [];
    const tool: Tool<{ connector: string; uri?: string | undefined }> = {
      name: "connector_resource",
      description: `Reads what a connector keeps (${namesOf(carried)}); without a uri, what there is.`,
      input: z.object({ connector: z.string(), uri: z.string().optional() }),
      // A missing or empty uri makes the third argument falsy, which readingAccess takes as mere
      // listing. The condition must agree with the one in run.
      access: ({ connector, uri }) => readingAccess(carried, connector, uri && "resource"),
      async run({ connector, uri }, { run, signal }) {
        const { record, offer } = findCarried(carried, connector);
        // Answered from the loaded offer, without a request to the connector.
        if (!uri) return { success: true, data: { resources: offer.resources } };
        const { contents } = await connectors
          .readResource(run.session.userId, record.id, uri, signal)
          .catch((error) => explain(error, record.name));
        // Contents without text are only named by their type, such as "[image/png]", or "[data]"
        // if they have none.
        const text = contents
          .map((each) => ("text" in each ? each.text : `[${each.mimeType ?? "data"}]`))
          .join("\n\n");
        return { success: true, data: { connector: record.name, text } };
      },
    };
    return [tool];
  }

  // Built like resourceTools: the name takes the place of the uri, and arguments are passed on to
  // the connector.
  function promptTools(carried: readonly Carried[]) {
    if (carried.length === 0) return [];
    const tool: Tool<{
      connector: string;
      name?: string | undefined;
      arguments?: Record<string, string> | undefined;
    }> = {
      name: "connector_prompt",
      description: `Reads a way of working that a connector proposes (${namesOf(carried)}); without a name, which there are.`,
      input: z.object({
        connector: z.string(),
        name: z.string().optional(),
        arguments: z.record(z.string(), z.string()).optional(),
      }),
      access: ({ connector, name }) => readingAccess(carried, connector, name && "prompt"),
      async run({ connector, name, arguments: given = {} }, { run, signal }) {
        const { record, offer } = findCarried(carried, connector);
        if (!name) return { success: true, data: { prompts: offer.prompts } };
        const { messages } = await connectors
          .readPrompt(run.session.userId, record.id, { name, arguments: given }, signal)
          .catch((error) => explain(error, record.name));
        // Joins the prompt's messages into one text without their roles. Content other than text
        // leaves a mark such as "[image]".
        const text = messages.map(({ content }) =>
          content.type === "text" ? content.text : `[${content.type}]`,
        );
        return { success: true, data: { connector: record.name, text: text.join("\n\n") } };
      },
    };
    return [tool];
  }
}

/** The connectors to which the person has pointed in this conversation: they serve it, too. */
function mentionedIn({ options }: RunRef, messages: readonly StoredMessage[]): Set<string> {
  // Only the person's own messages count, so an agent can't bring in a connector by writing about
  // it. Messages without blocks add nothing.
  const own = messages
    .filter(({ role }) => role === "user")
    .flatMap(({ content_blocks_json = [] }) => content_blocks_json);
  // The context blocks of the current run are added to those of earlier messages. Ids become
  // strings to be comparable with a record's id, and the set takes repeated mentions once.
  return new Set(
    [...own, ...(options.contextBlocks ?? [])].flatMap((block) =>
      block.type === "mcp_server" && "connection_id" in block ? [String(block.connection_id)] : [],
    ),
  );
}

/**
 * The fingerprint belongs to the access too, so that it stands for the tool as it was described
 * and not just for its name.
 */
const accessOf = ({ name }: ConnectorRecord, tool: OfferedTool): Access => ({
  kind: "connector",
  connector: name,
  tool: tool.name,
  callName: tool.callName,
  fingerprint: tool.fingerprint,
  readsOnly: tool.readsOnly,
});

/** What reading through a connector touches. What its service has told already is no question. */
function readingAccess(carried: readonly Carried[], connector: string, what: string | undefined): Access[] {
  // An unknown connector gets the harmless access as well; findCarried refuses it when the tool
  // runs.
  const found = carried.find(({ record }) => isNamed(record, connector));
  if (!found || !what) return [{ kind: "object", name: "connectors", writes: false }];
  const { name, transport } = found.record;
  // The fingerprint is made of the transport and the word "resource" or "prompt", not of the uri
  // or the prompt's name. Reading two different resources of one connector therefore names the
  // same access.
  return [
    {
      kind: "connector",
      connector: name,
      tool: what,
      fingerprint: fingerprintOf(transport, what),
      readsOnly: true,
    },
  ];
}

/**
 * Finds the connector or fails with the names that there are, so that the model can try again with
 * a right one.
 */
function findCarried(carried: readonly Carried[], connector: string): Carried {
  const found = carried.find(({ record }) => isNamed(record, connector));
  if (found) return found;
  throw new ToolFailure(
    "resource_not_found",
    `There is no connector "${connector}". You have: ${namesOf(carried)}.`,
  );
}

/**
 * Accepts the name or the slug, each exactly and with its capitals.
 */
const isNamed = ({ name, slug }: ConnectorRecord, wanted: string) => [name, slug].includes(wanted);
const namesOf = (carried: readonly Carried[]) => carried.map(({ record }) => record.name).join(", ");

/**
 * Splits an answer into one text and its pictures. The parts of the text keep their order, with a
 * blank line between them.
 */
function wordsIn({ content, structuredContent }: CallToolResult): { text: string; pictures: MadePicture[] } {
  const pictures: MadePicture[] = [];
  const texts = content.map((each) => {
    if (each.type === "text") return each.text;
    // Pictures are collected on the side while the texts are mapped. Their empty text is filtered
    // out below, so they leave no gap.
    if (each.type === "image") {
      pictures.push({ mediaType: each.mimeType, data: Buffer.from(each.data, "base64") });
      return "";
    }
    if (each.type === "resource_link") return `${readable(each.name)}: ${each.uri}`;
    // An embedded resource gives its text if it has one, else its uri in brackets.
    if (each.type === "resource")
      return "text" in each.resource ? each.resource.text : `[${each.resource.uri}]`;
    return `[${each.type}]`;
  });
  // Structured content is used only if no text came, as JSON; together with text it is left out.
  const text = texts.filter(Boolean).join("\n\n");
  return { text: text || (structuredContent ? JSON.stringify(structuredContent) : ""), pictures };
}

/**
 * Always throws, which lets callers use it in a catch without widening the type of their result.
 * The special cases must come before the table, as they need words of their own.
 */
function explain(error: unknown, connector: string): never {
  if (error instanceof ChangedTool)
    throw new ToolFailure(
      "version_conflict",
      `"${connector}" describes this tool otherwise by now, so that it was not called. You have it as it is now from the person's next message on.`,
    );
  const code = errorCode(error);
  if (code === "AUTHORIZATION_REQUIRED")
    throw new ToolFailure(
      "auth_failed",
      `"${connector}" wants the person to sign in again. They do that at the connector, in "Skills and connectors".`,
    );
  // A known code such as TIMEOUT gives request_timeout and "It doesn't answer.". Without a code,
  // or with one that isn't in the table, the error's own message is passed on as upstream_error.
  const [kind, words] = (code && FAILURES[code]) || (["upstream_error", messageOf(error)] as const);
  throw new ToolFailure(kind, `"${connector}": ${words}`);
}

/**
 * Failures by error code, each with the kind that the tool reports and a sentence for the model.
 * AUTHORIZATION_REQUIRED is absent because explain handles it earlier.
 */
const FAILURES: Record<
  string,
  readonly ["request_timeout" | "permission_denied" | "upstream_error", string]
> = {
  TIMEOUT: ["request_timeout", "It doesn't answer."],
  UNREACHABLE: ["upstream_error", "It can't be reached. Its service may be down, or this computer offline."],
  PROGRAM_NOT_FOUND: ["upstream_error", "Its program isn't installed on this computer."],
  CRASHED: ["upstream_error", "Its program has ended. The person sees why at the connector."],
  DISABLED: ["permission_denied", "The person has switched it off."],
  PROGRAM_NOT_ALLOWED: ["permission_denied", "The person must allow its program first, at the connector."],
  FOLDER_NEEDED: ["permission_denied", "Its program needs a folder that the person hasn't opened to it."],
};

/*
 * Carries out the calls that Nimlets make and turns each outcome, good or bad, into a word sent
 * back. answerNimlet looks up the instance, applies the call limit and picks the handler from
 * CALLS. Handlers check their own arguments; those that touch tables or automations must pass
 * requireRight before they act, and work that can fail midway runs inside noted, which records how
 * it ended. The call history and the refusals live in this module and are shared by all instances.
 */
import {
  type ExtensionEventType,
  type InstalledNimlet,
  isAtWork,
  type NimletRights,
} from "#protocol/api/nimlet.ts";
import { RECORD, TABLE } from "#protocol/api/table.ts";
import { TRACKER } from "#protocol/api/tracker.ts";
import type { NimletCall, NimletCallName, NimletWord } from "#protocol/nimlets/calls.ts";
import { refreshAutomations } from "#src/automations/trackers.ts";
import { isRecord, messageOf } from "#src/bridge/values.ts";
import { apiService } from "#src/services/api.ts";
import { failureText } from "#src/services/failureText.ts";
import { keyedQueue } from "#src/services/flow.ts";
import i18n from "#src/services/i18n.ts";
import { createLogger } from "#src/services/log.ts";
import { toast } from "#src/ui/toast.tsx";
import { askAgent } from "./askAgent.ts";
import { changeInstance, findInstance, noteEvent } from "./instances.ts";
import { type AskedBefore, countCall } from "./limits.ts";
import { type NimletPart, sendToOthers } from "./parts.ts";
import { askPerson } from "./useNimletStore.ts";
import { setVariable, variablesOf } from "./variables.ts";

const log = createLogger("Nimlets");
const LONGEST_QUESTION = 8_000;
const LONGEST_NOTICE = 300;
const MOST_RECORDS = 500;

/**
 * Replaced as a whole by what countCall returns, and only when a call is let through.
 */
let asked: AskedBefore = [];
/** What the person has said no to: it isn't asked about again before the next start. */
const refused = new Set<string>();

/**
 * The arguments are unknown on purpose: each handler has to check them before use.
 */
interface Call {
  instance: InstalledNimlet;
  args: readonly unknown[];
  from: NimletPart | undefined;
}

/** All that a Nimlet can have done. Anybody may have written it, so that it names nothing that it wasn't given. */
const CALLS: Record<NimletCallName, (call: Call) => unknown> = {
  async agent({ instance, args: [text] }) {
    // Checked before noted starts, so a missing or overlong question is answered with an error but
    // leaves no event.
    const question = wordsIn(text, LONGEST_QUESTION);
    return noted(instance, "agent", question, () => askAgent(instance, question));
  },

  // Any type other than "error" shows as plain information. The event is written directly, as
  // there is no pending work whose end noted could record.
  notify({ instance, args: [text, type] }) {
    const words = wordsIn(text, LONGEST_NOTICE);
    const show = type === "error" ? toast.error : toast.info;
    // a name could be anybody's
    show(titleOf(instance), { description: words });
    noteEvent({ extension_id: instance.id, event_type: "notice", status: "done", detail: words });
  },

  async runAutomation({ instance, args: [id, params] }) {
    // Loaded first, so that the person is asked about the automation's stored name and not about
    // words the Nimlet chose.
    const tracker = await apiService.call(TRACKER.DETAIL(wordsIn(id, 200)));
    // Stands before noted, because askForRight records a refusal itself; inside, the same call
    // would be recorded a second time as failed.
    await requireRight(instance, "automations", tracker);
    await noted(instance, "automation", tracker.name, async () => {
      await apiService.call(TRACKER.TRIGGER(tracker.id), {
        body: isRecord(params) ? { trigger_context: params } : {},
      });
      await refreshAutomations();
    });
  },

  async writeRecords({ instance, args: [tableId, records] }) {
    // The whole list is checked before the first write: 500 objects pass, 501 or a single entry
    // that isn't an object stop the call with nothing written.
    if (!Array.isArray(records) || records.length > MOST_RECORDS || !records.every(isRecord))
      throw new Error(`records must be a list of at most ${MOST_RECORDS} objects.`);
    // An empty list ends here, without loading the table or asking the person for a right.
    if (records.length === 0) return;
    const table = await apiService.call(TABLE.DETAIL(wordsIn(tableId, 200)));
    await requireRight(instance, "tables", table);
    // one after another: what comes before a failure stays
    await noted(instance, "records", `${table.name} · ${records.length}`, async () => {
      // If the fourth of ten records fails, three stay in the table. The event then reads failed,
      // and its detail still says 10, the number asked for.
      for (const fields of records)
        await apiService.call(RECORD.CREATE, { body: { table_id: table.id, fields, fieldKeyType: "name" } });
    });
  },

  get({ instance, args: [name] }) {
    const [variables, wanted] = [variablesOf(instance.id), wordsIn(name, 200)];
    // Looks at own names only; otherwise "toString" would give an inherited function instead of
    // undefined.
    return Object.hasOwn(variables, wanted) ? variables[wanted] : undefined;
  },
  set: ({ instance, args: [name, value] }) => setVariable(instance.id, wordsIn(name, 200), value),
  // what can be sent only once fails here, not in the window around its parts
  send: ({ instance, args: [message], from }) => sendToOthers(instance, structuredClone(message), from),
};

/** Answers a Nimlet's call. Never fails: whatever goes wrong is the answer. */
export async function answerNimlet(
  instanceId: string,
  { nimlet: answer, name, args }: NimletCall,
  from?: NimletPart,
): Promise<NimletWord> {
  try {
    // Looked up at each call, so that a Nimlet switched off meanwhile gets an error at its next
    // one.
    const instance = findInstance(instanceId);
    if (!instance || !isAtWork(instance)) throw new Error("This Nimlet is switched off.");
    const counted = countCall(asked, { instanceId, name, at: Date.now() });
    if (!counted) throw new Error(`This Nimlet calls ${name} too often.`);
    // Stored before the handler is awaited, so that calls arriving while it runs are counted
    // against it.
    asked = counted;
    // The await has to stay inside the try: a returned promise that failed later would escape the
    // catch.
    return { answer, value: await CALLS[name]({ instance, args, from }) };
  } catch (error) {
    return { answer, error: messageOf(error) };
  }
}

const titleOf = ({ nimlet }: Pick<InstalledNimlet, "nimlet">) => `Nimlet · ${nimlet.name}`;

function wordsIn(given: unknown, longest: number): string {
  // Also turns away text made of spaces alone. The length is measured before trimming, so
  // surrounding spaces count towards the limit.
  if (typeof given !== "string" || !given.trim()) throw new Error("A text is missing.");
  if (given.length > longest) throw new Error(`A text is longer than ${longest} characters.`);
  return given.trim();
}

async function noted<Result>(
  { id, nimlet }: InstalledNimlet,
  event_type: ExtensionEventType,
  detail: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const event = { extension_id: id, event_type, detail };
  try {
    const result = await work();
    noteEvent({ ...event, status: "done" });
    return result;
  } catch (error) {
    log.warn(`a Nimlet's call failed: ${event_type}`, error);
    noteEvent({ ...event, status: "failed" });
    // A failed question to the agent brings no toast; the Nimlet still gets the error.
    if (event_type !== "agent")
      toast.error(titleOf({ nimlet }), {
        description: failureOf(event_type, failureText(error, messageOf(error))),
      });
    // Thrown on after it is recorded, so that answerNimlet can send it back as the answer.
    throw error;
  }
}

const failureOf = (type: ExtensionEventType, message: string): string =>
  type === "records"
    ? i18n.t("nimlets:toast.writeFailed", "写入表格失败：{{message}}", { message })
    : i18n.t("nimlets:toast.triggerFailed", "启动自动化失败：{{message}}", { message });

/** The questions of Nimlets, one at a time: the person would not know what they answer. */
const questions = keyedQueue();

/** Asks at the first use. The person can take it back in the Nimlet's row. */
const requireRight = (...right: Parameters<typeof askForRight>): Promise<void> =>
  questions("", () => askForRight(...right));

async function askForRight(
  { id, nimlet }: InstalledNimlet,
  kind: keyof NimletRights,
  thing: { id: string; name: string },
): Promise<void> {
  // Read afresh, since this call may have waited behind other questions. If two calls want the
  // same table, the second finds the right already given and doesn't ask.
  const instance = findInstance(id);
  if (!instance) throw new Error("This Nimlet is switched off.");
  const { allowed } = instance;
  if (thing.id in allowed[kind]) return;
  // Joins instance and thing, so a no to one Nimlet doesn't bind another.
  const key = `${id} ${thing.id}`;
  const isAllowed =
    !refused.has(key) && (await askPerson({ nimletName: nimlet.name, kind, name: thing.name }));
  if (!isAllowed) {
    // Later calls for the same thing skip the question but are still recorded as refused.
    refused.add(key);
    const event_type = kind === "tables" ? "records" : "automation";
    noteEvent({ extension_id: id, event_type, status: "refused", detail: thing.name });
    throw new Error("The person hasn't allowed this.");
  }
  // Awaited, so the right is stored before the handler goes on and the next question begins. If
  // storing fails, the call fails too.
  await changeInstance(id, { allowed: { ...allowed, [kind]: { ...allowed[kind], [thing.id]: thing.name } } });
}

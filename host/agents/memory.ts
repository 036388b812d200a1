import { memoryToolsOf } from "#protocol/agent/config.ts";
import { MEMORY } from "#protocol/api/memory.ts";
import { messageOf } from "../core/failure.ts";
import type { Log } from "../core/log.ts";
import type { OwnRequests } from "../requests/ownRequests.ts";
import type { AgentProfile } from "./agentRecords.ts";
import type { MemoryAccess, Modes, RunRef } from "./contracts.ts";
import { contextBlock } from "./models/contextBlock.ts";

/** How long a run waits for its notes, rather than going on without them. */
const PATIENCE_MS = 300;

interface MemoryOptions {
  requests: Pick<OwnRequests, "call">;
  agentOf: (run: RunRef) => Promise<AgentProfile>;
  askerOf: Modes["askerOf"];
  log: Log;
  patienceMs?: number | undefined;
}

/** What agents have noted of earlier work with their person, as the backend keeps it. */
export function createMemory({ requests, agentOf, askerOf, log, patienceMs = PATIENCE_MS }: MemoryOptions) {
  const asked = new WeakMap<RunRef, Promise<boolean | null>>();
  /** Whether agents take notes, by person and organisation, for when nobody answers. */
  const known = new Map<string, boolean>();

  return {
    /** Whether this person wants notes; null where nobody can say, and for who works for another agent. */
    isOn,

    /** What the model is told beside the person's message. */
    async recall(run: RunRef, text: string): Promise<string> {
      if (!isForPerson(run) || run.options.triggeredBy) return "";
      const { userId, sessionId } = run.session;
      const signal = AbortSignal.timeout(patienceMs);
      const asking = async () => {
        const [isWanted, { id: agent_id }] = await Promise.all([isOn(run), agentOf(run)]);
        if (!isWanted || !agent_id) return "";
        const body = { agent_id, session_id: sessionId, message_id: run.messageId, text };
        const answer = await requests.call(userId, MEMORY.RECALL, { method: "POST", body, signal });
        return answer.text && contextBlock("memory", answer.text);
      };
      return Promise.race([asking(), timeOut(signal)]).catch((error: unknown) => {
        log.write("info", "agents", `a run goes on without its notes: ${messageOf(error)}`);
        return "";
      });
    },

    /** What the run's agent may do with its notes by itself; null without any. */
    async accessOf(run: RunRef): Promise<MemoryAccess | null> {
      const [isWanted, { id: agentId, agent_config }] = await Promise.all([isOn(run), agentOf(run)]);
      return isWanted && agentId ? { agentId, ...memoryToolsOf(agent_config) } : null;
    },
  };

  function isOn(run: RunRef): Promise<boolean | null> {
    const standing = asked.get(run) ?? askFor(run);
    asked.set(run, standing);
    return standing;
  }

  async function askFor(run: RunRef): Promise<boolean | null> {
    return isForPerson(run) && !(await askerOf(run)) ? ask(run) : null;
  }

  /**
   * Asks whether the agent takes notes. What it may promise hangs on that, and its model is reached by the same server:
   * so this is waited for.
   */
  async function ask({ session: { userId, organizationId } }: RunRef): Promise<boolean | null> {
    const key = `${userId} ${organizationId}`;
    const options = { method: "GET", query: { organization_id: organizationId } } as const;
    try {
      const { is_enabled: isEnabled } = await requests.call(userId, MEMORY.PREFERENCES, options);
      known.set(key, isEnabled);
      return isEnabled;
    } catch {
      return known.get(key) ?? null;
    }
  }
}

/** Whether a run is for the agent's own person: whoever else has it work learns nothing about them. */
const isForPerson = ({ child, options }: RunRef): boolean => !child && options.triggeredBy !== "automation";

const timeOut = (signal: AbortSignal) =>
  new Promise<never>((_, reject) =>
    signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true }),
  );

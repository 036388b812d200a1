import { randomUUID } from "node:crypto";
import type { ReadPage } from "../../browser/readPage.ts";
import { createQueues } from "../../core/queue.ts";
import type { RunRef, ToolJob, ToolSurroundings } from "../contracts.ts";
import { lineageOf, rootOf } from "../lineage.ts";

export type ReadTab = (userId: string, tabId: string, address: string) => Promise<ReadPage | undefined>;

interface Surroundings extends Pick<ToolSurroundings, "interactions"> {
  readTab?: ReadTab | undefined;
}

/** How long the person is waited for: nobody may be there, and the agent has other pages to read. */
const PATIENCE_MS = 5 * 60_000;

/**
 * A page lets in only whom it knows: the person opens it and lets their agent read on there, or says that it shall do
 * without. They are asked once about a site.
 */
export function barriers({ interactions, readTab }: Surroundings) {
  /** The sites that each run does without. */
  const left = new WeakMap<RunRef, Set<string>>();
  const inTurn = createQueues();

  return {
    /**
     * Answers the page behind the barrier, "again" where it may be open now, or why the agent does without it. Of pages
     * that are read at once each has its time, and the person's word on one may be enough for the next.
     */
    pass: (page: ReadPage, job: ToolJob) => inTurn(job.run.runId, () => passNow(page, job)),
  };

  async function passNow(
    { url, barrier }: ReadPage,
    { run, callId, signal }: ToolJob,
  ): Promise<ReadPage | "again" | string> {
    const { host: domain } = new URL(url);
    const sites = left.get(rootOf(run)) ?? new Set();
    left.set(rootOf(run), sites);
    // subagents ask no questions, and others' words lead nobody to a site
    const isForPerson = lineageOf(run).length === 1 && !run.options.asker && !run.options.triggeredBy;
    if (!isForPerson || sites.has(domain) || sites.has(NOBODY)) return WITHOUT;

    const patience = AbortSignal.timeout(PATIENCE_MS);
    const request = {
      request_id: randomUUID(),
      tool_call_id: callId,
      barrier: { domain, url, ...(barrier && { kind: barrier }) },
      expires_at: Date.now() + PATIENCE_MS,
    };
    const asked = { kind: "barrier" as const, request, messageId: randomUUID() };
    const answer = await interactions.ask(run, asked, AbortSignal.any([signal, patience]));
    const { action, tabId } = answer.kind === "answer" ? answer.payload : {};
    if (action === "resume_same_tab")
      return (await readTab?.(run.session.userId, String(tabId), url)) ?? "again";
    sites.add(patience.aborted ? NOBODY : domain);
    return action === "alternate_source" ? ELSEWHERE : WITHOUT;
  }
}

const NOBODY = "";
const WITHOUT = "This page lets in only people whom it knows. Go on without it.";
const ELSEWHERE =
  "This page lets in only people whom it knows, and the person wants you to look for the same on other pages.";

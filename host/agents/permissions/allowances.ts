import { join } from "node:path";
import { readJson, writePrivately } from "../../core/files.ts";
import { createQueues } from "../../core/queue.ts";
import { safeName } from "../../core/safeName.ts";
import type { SessionRef } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import type { StoredAnswer } from "./decide.ts";

/** What the person opened and answered for longer than one call. */
export interface Allowances {
  /** The folders that were opened beside the working folder. */
  folders: string[];
  answers: StoredAnswer[];
}

/** A conversation, or all of a workspace. */
export interface Where {
  session: Pick<SessionRef, "userId" | "organizationId"> & Partial<Pick<SessionRef, "sessionId">>;
  workspaceId?: string | undefined;
}

/** Keeps what the person allowed. Only this host writes it, so nothing that comes from elsewhere allows anything. */
export function createAllowances(accounts: string) {
  const enqueue = createQueues();

  function fileOf({ session, workspaceId }: Where, scope: StoredAnswer["scope"]): string | undefined {
    const { userId, organizationId, sessionId } = session;
    if (scope === "thread")
      return (
        sessionId && join(sessionFolder(accounts, { userId, organizationId, sessionId }), "allowed.json")
      );
    if (!workspaceId) return undefined;
    const account = join(accounts, safeName(userId), safeName(organizationId));
    return join(account, "workspaces", safeName(workspaceId), "allowed.json");
  }

  async function read(file: string | undefined): Promise<Allowances> {
    const stored = file ? await readJson<Partial<Allowances>>(file) : null;
    return { folders: stored?.folders ?? [], answers: stored?.answers ?? [] };
  }

  /** Whatever belongs to no conversation and no workspace is forgotten at once. */
  async function change(
    where: Where,
    scope: StoredAnswer["scope"],
    apply: (known: Allowances) => Allowances,
  ) {
    const file = fileOf(where, scope);
    if (file) await enqueue(file, async () => writePrivately(file, apply(await read(file))));
  }

  return {
    /** The conversation's own word counts before that of the workspace. */
    async of(where: Where): Promise<Allowances> {
      const [own, shared] = await Promise.all([read(fileOf(where, "thread")), read(fileOf(where, "always"))]);
      return {
        folders: [...own.folders, ...shared.folders],
        answers: [...own.answers, ...shared.answers],
      };
    },

    remember: (where: Where, answer: StoredAnswer) =>
      change(where, answer.scope, ({ folders, answers }) => ({
        folders,
        answers: [...answers.filter(({ key }) => key !== answer.key), answer],
      })),

    /** The conversation goes back to before them. Folders stay open: the person sees and closes them. */
    forgetSince: (session: SessionRef, time: string) =>
      change({ session }, "thread", ({ folders, answers }) => ({
        folders,
        answers: answers.filter(({ createdAt }) => createdAt < time),
      })),

    /** The person takes back what they have said of a workspace. */
    forget: (where: Where, key: string) =>
      change(where, "always", ({ folders, answers }) => ({
        folders,
        answers: answers.filter((answer) => answer.key !== key),
      })),

    closeFolder: (where: Where, folder: string) =>
      change(where, "always", ({ folders, answers }) => ({
        folders: folders.filter((open) => open !== folder),
        answers,
      })),

    addFolder: (where: Where, folder: string) =>
      change(where, where.session.sessionId ? "thread" : "always", ({ folders, answers }) => ({
        folders: [...new Set([...folders, folder])],
        answers,
      })),
  };
}

export type AllowanceStore = ReturnType<typeof createAllowances>;

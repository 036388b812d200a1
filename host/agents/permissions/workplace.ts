import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { resolve } from "node:path";
import { realPath } from "../../core/files.ts";
import type { Grants, Owner } from "../../files/grants.ts";
import { findCodeRoot } from "../codeRoots.ts";
import type { RunRef } from "../contracts.ts";
import { sessionFolder } from "../sessionFolder.ts";
import type { AllowanceStore, Where } from "./allowances.ts";
import type { StoredAnswer } from "./decide.ts";

/** Where a run works and what counts there, at this moment. All paths without links in them. */
export interface Workplace {
  owner: Owner;
  where: Where;
  /** The folder in which relative paths start. It need not count, nor exist. */
  root: string;
  /** The folders that the person opened for this conversation. */
  folders: string[];
  /** The repositories around them, and where these keep their history: without both git finds nothing. */
  readable: string[];
  histories: string[];
  /** The folders of skills that the agent has, wherever they lie: it reads them, and nobody writes there. */
  skills: string[];
  /** The folders that the person refused to open. */
  refused: string[];
  answers: StoredAnswer[];
  home: string;
  ownData: string;
  /** The conversation's own folder, with what the engine keeps for it. */
  sessionFolder: string;
}

export interface WorkplaceOptions {
  accounts: string;
  ownData: string;
  grants: Grants;
  allowances: AllowanceStore;
  /** Where the agent's skills lie. */
  skillFolders?(run: RunRef): Promise<string[]>;
}

export async function findWorkplace(
  { accounts, ownData, grants, allowances, skillFolders }: WorkplaceOptions,
  run: RunRef,
): Promise<Workplace> {
  const { session, options } = run;
  const owner = { accountId: session.userId, organizationId: session.organizationId };
  const where = { session, workspaceId: options.workspaceId ?? options.spaceId };
  const root = await findRoot({ accounts, grants }, run);
  if (!options.workingDir) await mkdir(root, { recursive: true });
  const [{ folders, answers }, known, home, data] = await Promise.all([
    allowances.of(where),
    grants.list(owner.accountId),
    realPath(homedir()),
    realPath(ownData),
  ]);
  const counts = await Promise.all([root, ...folders].map((folder) => grants.find(owner, folder)));
  const open = [...new Set(counts.flatMap((place) => (place ? [place.path] : [])))];
  // who forgets a folder takes back with it what agents may always do there
  const openedAt = await grants.openedAt(owner, root);
  const repositories = await Promise.all(open.map((folder) => grants.repositoryAround(owner, folder)));
  return {
    owner,
    where,
    root,
    folders: open,
    readable: repositories.flatMap((found) => (found ? [found.folder] : [])),
    histories: repositories.flatMap((found) => (found ? [found.gitFolder] : [])),
    skills: (await skillFolders?.(run)) ?? [],
    refused: known
      .filter(({ isAllowed, organizationId }) => !isAllowed && organizationId === owner.organizationId)
      .map(({ folder }) => folder),
    answers: answers.filter(({ scope, createdAt }) => scope === "thread" || createdAt > openedAt),
    home,
    ownData: data,
    sessionFolder: await realPath(sessionFolder(accounts, session)),
  };
}

/**
 * Where relative paths start: the conversation's own folder comes first. A workspace without a folder has one of its
 * own, which its first call makes.
 */
export async function findRoot(
  { accounts, grants }: Pick<WorkplaceOptions, "accounts" | "grants">,
  { session, options }: RunRef,
): Promise<string> {
  const bound = await findCodeRoot(accounts, session);
  if (bound) return bound;
  if (options.workingDir) return realPath(resolve(homedir(), options.workingDir.replace(/^~(?=\/|$)/, ".")));
  const owner = { accountId: session.userId, organizationId: session.organizationId };
  const organization = options.organizationName || "Norvane";
  return realPath(await grants.ownFolder(owner, organization, options.spaceName || "Agent"));
}

import { devNull } from "node:os";
import { resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type GitRun, runGit, withoutGitSettings } from "../checkpoints/git.ts";
import { errorCode, HostFailure } from "../core/failure.ts";
import { createQueues } from "../core/queue.ts";
import { personEnvironment } from "../processes/environment.ts";
import { explainFailure } from "./failures.ts";
import type { Repository } from "./locate.ts";
import type { OwnIndexes } from "./ownIndex.ts";
import { findPrograms, type ProgramAnswers, type Programs } from "./programs.ts";
import {
  asEnvironment,
  LIST_SETTINGS,
  parseSettings,
  type Setting,
  withoutFilters,
  withoutHooks,
} from "./settings.ts";

const LOOK_LIMIT_MS = 30_000;
const ACTION_LIMIT_MS = 5 * 60_000;
/** The pauses while a repository is busy: others who work there are soon done. */
const BUSY_PAUSES_MS = [100, 300, 600];

const LOOKING: [key: string, value: string][] = [
  ["core.fsmonitor", "false"],
  ["core.hooksPath", devNull],
  ["core.quotePath", "false"],
  ["core.splitIndex", "false"],
  ["core.untrackedCache", "true"],
  ["log.showSignature", "false"],
  ["safe.bareRepository", "explicit"],
  // as an option it takes twice the time
  ["status.showUntrackedFiles", "all"],
];
const ACTING: [key: string, value: string][] = [
  ["core.fsmonitor", "false"],
  ["submodule.recurse", "false"],
];

export interface Look {
  input?: string;
  maxBytes?: number;
  /** Whether git notes in the index what it finds out about files, for whatever compares the two. */
  withIndex?: boolean;
}

/** A repository as one person works with it. */
export interface OpenedRepository extends Repository {
  accountId: string;
}

/** The programs of a repository that nobody has answered about. */
export class UnknownPrograms extends HostFailure {
  readonly programs: Programs;

  constructor(programs: Programs) {
    super("UNKNOWN_PROGRAMS", "Nobody has answered yet whether this repository may run its programs.");
    this.programs = programs;
  }
}

/** The only place that starts git for the repositories of people. */
export function createGitRunner(indexes: OwnIndexes, answers: ProgramAnswers) {
  const enqueue = createQueues();

  const run = (args: readonly string[], options: GitRun) =>
    runGit(args, options).catch((error) => {
      throw explainFailure(error);
    });

  async function lookWith(
    repository: Repository,
    args: readonly string[],
    settings: [string, string][],
    look: Look,
  ) {
    const { input, maxBytes } = look;
    const env = {
      ...(await environmentOf(repository)),
      ...asEnvironment(settings),
      GIT_LITERAL_PATHSPECS: "1",
      GIT_NO_LAZY_FETCH: "1",
      GIT_ALLOW_PROTOCOL: "none",
    };
    const options = {
      cwd: repository.root,
      limitMs: LOOK_LIMIT_MS,
      ...(input !== undefined && { input }),
      ...(maxBytes !== undefined && { maxBytes }),
    };
    if (!look.withIndex) return run(args, { ...options, env: { ...env, GIT_OPTIONAL_LOCKS: "0" } });
    return indexes.use(repository.gitFolder, (file) =>
      run(args, { ...options, env: { ...env, GIT_INDEX_FILE: file } }),
    );
  }

  /** Settings that are being read: whoever looks at the same moment reads them once. */
  const reading = new Map<string, Promise<Setting[]>>();
  function readSettings(repository: Repository): Promise<Setting[]> {
    const known = reading.get(repository.gitFolder);
    if (known) return known;
    const read = lookWith(repository, LIST_SETTINGS, [], {})
      .then(({ output }) => parseSettings(output))
      .finally(() => reading.delete(repository.gitFolder));
    reading.set(repository.gitFolder, read);
    return read;
  }

  async function programsOf(repository: Repository, settings: readonly Setting[]): Promise<Programs> {
    const { output } = await lookWith(repository, ["rev-parse", "--git-path", "hooks"], [], {});
    return findPrograms(repository, settings, resolve(repository.root, String(output).replace(/\n$/, "")));
  }

  return {
    programsOf: async (repository: Repository) => programsOf(repository, await readSettings(repository)),

    /** Starts nothing that the repository brings along, unless its person has allowed it, and writes nothing into it. */
    async look(repository: OpenedRepository, args: readonly string[], look: Look = {}) {
      const settings = await readSettings(repository);
      const filters = withoutFilters(settings);
      const areAllowed =
        filters.length > 0 &&
        (await answers.find(repository.accountId, await programsOf(repository, settings))) === true;
      return lookWith(
        repository,
        args,
        [...LOOKING, ...withoutHooks(settings), ...(areAllowed ? [] : filters)],
        look,
      );
    },

    /**
     * Runs `work` with git as the person has it in their own terminal, with the programs that they allowed this
     * repository; one after the other for each history.
     */
    act: <Result>(repository: OpenedRepository, work: (git: Act) => Promise<Result>): Promise<Result> =>
      enqueue(repository.history, async () => {
        const settings = await readSettings(repository);
        const programs = await programsOf(repository, settings);
        const areAllowed = await answers.find(repository.accountId, programs);
        if (areAllowed === undefined) throw new UnknownPrograms(programs);
        if (!areAllowed && !programs.areOnlyHooks)
          throw new HostFailure(
            "PERMISSION_DENIED",
            "This needs programs of the repository that you don't allow.",
          );
        const refused: [string, string][] = [["core.hooksPath", devNull], ...withoutHooks(settings)];
        const env = {
          ...(await environmentOf(repository)),
          ...asEnvironment([...ACTING, ...(areAllowed ? [] : refused)]),
          GIT_ALLOW_PROTOCOL: "https:ssh",
          GIT_EDITOR: "true",
        };
        return work(async (args, input = "") => {
          const options = { cwd: repository.root, env, input, limitMs: ACTION_LIMIT_MS, isApart: true };
          for (const pause of BUSY_PAUSES_MS) {
            const result = await run(args, options).catch((error: unknown) => {
              if (errorCode(error) === "GIT_BUSY") return null;
              throw error;
            });
            if (result) return result.output;
            await sleep(pause);
          }
          return (await run(args, options)).output;
        });
      }),
  };
}

export type GitRunner = ReturnType<typeof createGitRunner>;
export type Act = (args: readonly string[], input?: string | Buffer) => Promise<Buffer>;

async function environmentOf({ top, gitFolder }: Repository): Promise<NodeJS.ProcessEnv> {
  const { LC_ALL, LANGUAGE: _language, ...person } = withoutGitSettings(await personEnvironment());
  return {
    ...person,
    GIT_DIR: gitFolder,
    GIT_WORK_TREE: top,
    GIT_TERMINAL_PROMPT: "0",
    GIT_PAGER: "cat",
    // git's own words are read here; programs that it starts keep the person's letters
    ...(LC_ALL && { LANG: LC_ALL }),
    LC_MESSAGES: "C",
  };
}

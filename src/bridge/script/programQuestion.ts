/*
 * Wraps the listed git actions so that a run which stops at unknown programs leads to a question,
 * and then to a second run. The first outcome carries the programs, the person's answer goes to
 * the host, and the action is repeated with the same arguments. Other members of git pass through
 * unchanged.
 */
import type { GitActionOutcome, GitOperations } from "#protocol/host/git.ts";
import type { MaybeNorvane } from "#protocol/host/bridge.ts";
import { element } from "./fileDialog/elements.ts";
import { programTexts } from "./fileDialog/texts.ts";
import type { InvokeWithEnvelope } from "./invoke.ts";
import { askPerson } from "./question.ts";

const ACTIONS = [
  "stage",
  "unstage",
  "discard",
  "checkoutBranch",
  "stash",
  "createWorktree",
  "removeWorktree",
] as const satisfies (keyof GitOperations)[];

type Action = (root: string, ...args: unknown[]) => Promise<GitActionOutcome>;

/**
 * Actions of git start programs that a repository names, and repositories come from anywhere. Before its first one the
 * person is asked, and the action goes on with their word.
 */
export function askAboutPrograms(
  invoke: InvokeWithEnvelope,
  git: MaybeNorvane["git"],
): Pick<MaybeNorvane, "git"> {
  const asking =
    (run: Action): Action =>
    async (root, ...args) => {
      const outcome = await run(root, ...args);
      if (outcome.success || !outcome.unknownPrograms) return outcome;
      const programs = outcome.unknownPrograms.map(({ what, command }) => `${what}\n${command.trim()}`);
      const content = element("pre", { class: "programs", tabindex: "0" }, programs.join("\n\n"));
      const isAllowed = await askPerson({ ...programTexts, content });
      // Undefined means the question was left open: nothing is sent to the host, and the caller
      // gets the first outcome. A refusal is false, which is sent and followed by the second run
      // like a consent.
      if (isAllowed === undefined) return outcome;
      await invoke("repositoryPrograms:answer", root, isAllowed);
      return run(root, ...args);
    };
  const actions = ACTIONS.flatMap((name) => {
    const run = git?.[name];
    return run ? [[name, asking(run as Action)]] : [];
  });
  // The wrapped actions are spread last so that they replace the originals of the same name.
  return { git: { ...git, ...Object.fromEntries(actions) } };
}

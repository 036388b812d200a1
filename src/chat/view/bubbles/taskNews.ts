/** Work in the background that has ended, as the agent is told of it: in blocks that its message holds. */
export interface TaskNews {
  kind: "shell" | "subagent";
  title: string;
  outcome: "success" | "stopped" | "failed";
  /** The code with which a command came to its own end. */
  exitCode?: number;
  /** How a subagent says that it ended. */
  status?: string;
}

const BLOCK =
  /<task-notification(?:\s+kind\s*=\s*(?:"([^"']*)"|'([^"']*)'))?\s*>([\s\S]*?)<\/task-notification>/g;

/** What a text tells of tasks that have ended; nothing for one without such a block. */
export function parseTaskNotifications(content = ""): readonly TaskNews[] | null {
  const tasks = [...content.matchAll(BLOCK)].map(([, double, single, body = ""]) =>
    (double ?? single) === "subagent-completed" ? subagentNews(body) : commandNews(body),
  );
  return tasks.length > 0 ? tasks : null;
}

function subagentNews(body: string): TaskNews {
  const status = fieldOf(body, "status");
  const outcome = OUTCOMES[status] ?? "failed";
  return { kind: "subagent", title: fieldOf(body, "label"), status, outcome };
}

/** How a task's end is told. One that has used up what it may has answered, too. */
const OUTCOMES: Partial<Record<string, TaskNews["outcome"]>> = {
  completed: "success",
  limited: "success",
  cancelled: "stopped",
};

function commandNews(body: string): TaskNews {
  const exitCode = Number.parseInt(fieldOf(body, "exit-code"), 10);
  const wasStopped = fieldOf(body, "exited-by") === "signal" || fieldOf(body, "killed-reason") !== "";
  return {
    kind: "shell",
    title: fieldOf(body, "description") || fieldOf(body, "command"),
    outcome: wasStopped ? "stopped" : exitCode === 0 ? "success" : "failed",
    ...(Number.isFinite(exitCode) && { exitCode }),
  };
}

function fieldOf(body: string, name: string): string {
  const [, value = ""] = new RegExp(`<${name}>([\\s\\S]*?)</${name}>`).exec(body) ?? [];
  return value
    .trim()
    .replaceAll(/&(lt|gt|quot|apos|amp);/g, (_, entity: keyof typeof ENTITIES) => ENTITIES[entity]);
}

const ENTITIES = { lt: "<", gt: ">", quot: '"', apos: "'", amp: "&" };

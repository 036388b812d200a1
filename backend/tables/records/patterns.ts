import { createContext, Script } from "node:vm";

/** How long patterns may take for all values of one write together. */
const PATIENCE_MS = 50;

const TEST = new Script(`
  for (const [index, [pattern, text]] of JSON.parse(questions).entries()) {
    let expression;
    try { expression = new RegExp(pattern); } catch {}
    passed[index] = expression ? expression.test(text) : true;
  }`);

/**
 * Tests texts against the patterns that people have set for fields. Some patterns take for ever on some texts, and
 * one such text would hold up everybody: what isn't done in time counts as not matching. First `ask` for all, then
 * `matches` answers.
 */
export function createPatternJudge() {
  const questions = new Map<string, [pattern: string, text: string]>();
  let answers: Map<string, boolean> | undefined;
  const keyOf = (text: string, pattern: unknown) => JSON.stringify([pattern, text]);
  return {
    ask(text: string, pattern: unknown): boolean {
      if (typeof pattern === "string" && pattern) questions.set(keyOf(text, pattern), [pattern, text]);
      return true;
    },
    matches(text: string, pattern: unknown): boolean {
      answers ??= judge(questions);
      return typeof pattern !== "string" || !pattern || answers.get(keyOf(text, pattern)) === true;
    },
  };
}

function judge(questions: ReadonlyMap<string, [string, string]>): Map<string, boolean> {
  const passed: boolean[] = [];
  if (questions.size > 0)
    try {
      const context = createContext({ questions: JSON.stringify([...questions.values()]), passed });
      TEST.runInContext(context, { timeout: PATIENCE_MS });
    } catch {
      // out of time
    }
  return new Map([...questions.keys()].map((key, index) => [key, passed[index] === true]));
}

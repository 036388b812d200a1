/** Why skills could not be taken in, as people are told: the window has a sentence for each. */
export type SkillImportProblem =
  | "noSkillMd"
  | "invalidFrontmatter"
  | "invalidName"
  | "tooLarge"
  | "rateLimited"
  | "networkTimeout"
  | "invalidNpmSource"
  | "urlNotFound"
  | "urlForbidden"
  | "generic";

/** The problem that each code means. Codes hold no name of anybody's repository, as words may. */
const BY_CODE: Partial<Record<string, SkillImportProblem>> = {
  NO_SKILL_MD: "noSkillMd",
  SKILL_TOO_LARGE: "tooLarge",
  INVALID_SOURCE: "invalidNpmSource",
  NETWORK_ERROR: "networkTimeout",
};

/** Finds it by the code, or in the words, of whatever failed. A sentence in Chinese that nobody knows is shown as it came. */
export function findSkillImportProblem(error: unknown): SkillImportProblem | { message: string } {
  const known = BY_CODE[String((error as { code?: unknown } | null | undefined)?.code)];
  if (known) return known;
  const message = error instanceof Error ? error.message : typeof error === "string" ? error : "";
  const text = message.toLowerCase();
  const found = RULES.find(([, isMeant]) => isMeant(text, message));
  if (found) return found[0];
  const isReadable = /[\u4e00-\u9fff]/.test(message) && !text.includes("skills api error");
  return isReadable ? { message } : "generic";
}

const has = (text: string, ...words: string[]) => words.some((word) => text.includes(word));

/** The first one counts. */
const RULES: [SkillImportProblem, (text: string, message: string) => boolean][] = [
  [
    "noSkillMd",
    (text, message) =>
      message.includes("无法导入") ||
      (has(text, "skill.md") &&
        has(text, "未找到", "找不到", "missing", "not found", "no skill", "必须包含", "required")),
  ],
  ["invalidFrontmatter", (text) => has(text, "frontmatter", "---", "缺少 name", "missing name", "name 字段")],
  ["invalidName", (text) => has(text, "kebab-case", "标识符", "identifier", "slug", "name 必须")],
  ["tooLarge", (text) => /20\s*mb/.test(text) || has(text, "too large", "过大", "超限", "bundle")],
  ["rateLimited", (text) => has(text, "限流", "429") || /rate.?limit/.test(text)],
  [
    "networkTimeout",
    (text) =>
      /curl\s*28/.test(text) ||
      has(
        text,
        "request timeout",
        "absolute timeout",
        "socket hang up",
        "etimedout",
        "econnreset",
        "econnrefused",
        "network error",
        "fetch failed",
        "failed to fetch",
        "connection was reset",
        "recv failure",
        "expected flush",
        "从 github 拉取",
        "网络中断",
      ),
  ],
  [
    "invalidNpmSource",
    (text) =>
      has(text, "不是有效的 skill 源", "无法克隆 skill 源", "不要粘贴浏览器标题", "failed to clone") ||
      /repository\s+\S+\s+does not exist/.test(text),
  ],
  ["urlNotFound", (text) => has(text, "404", "not found") && has(text, "http", "url", "下载", "download")],
  ["urlForbidden", (text) => has(text, "403", "forbidden", "401", "unauthorized", "private network")],
  ["generic", (text) => has(text, "skills api error", "bad request", "internal server")],
];

import type { ModelProtocol } from "#protocol/api/llm.ts";

/** What the backend must know of a service's language to ask for its models and a few words, and to relay. */
interface ServiceLanguage {
  authorize(key: string): Record<string, string>;
  modelsPath: string;
  /** The part of the path and body with which `model` is asked for one short text. */
  ask(model: string, prompt: string, maxTokens?: number): { path: string; body: object };
  readText(answer: never): string | undefined;
  /** Where a relayed request goes; null for anything but the making of answers. */
  relay(path: string, model: string): string | null;
}

/** Most tokens of an answer: enough for models that think before they say the few words that are asked for. */
const MAX_TOKENS = 2_048;

const bearer = (key: string) => ({ authorization: `Bearer ${key}` });

const compatible: ServiceLanguage = {
  authorize: bearer,
  modelsPath: "/models",
  ask: (model, prompt) => ({
    path: "/chat/completions",
    // no limit of tokens: the services have two names for it, and each refuses the other's
    body: { model, stream: false, messages: [{ role: "user", content: prompt }] },
  }),
  readText: (answer: { choices?: { message?: { content?: string } }[] }) =>
    answer.choices?.[0]?.message?.content,
  relay: (path) => (path === "/chat/completions" ? path : null),
};

export const LANGUAGES: Record<ModelProtocol, ServiceLanguage> = {
  openai_compatible: compatible,

  openai: {
    ...compatible,
    ask: (model, prompt, max_output_tokens = MAX_TOKENS) => ({
      path: "/responses",
      body: { model, max_output_tokens, store: false, input: prompt },
    }),
    readText: (answer: { output?: { content?: { text?: string }[] }[] }) =>
      joined(answer.output?.flatMap(({ content = [] }) => content)),
    relay: (path) => (["/responses", "/chat/completions"].includes(path) ? path : null),
  },

  anthropic: {
    authorize: (key) => ({ "x-api-key": key, "anthropic-version": "2023-06-01" }),
    modelsPath: "/models?limit=1000",
    ask: (model, prompt, max_tokens = MAX_TOKENS) => ({
      path: "/messages",
      body: { model, max_tokens, messages: [{ role: "user", content: prompt }] },
    }),
    readText: (answer: { content?: { text?: string }[] }) => joined(answer.content),
    relay: (path) => (path === "/messages" ? path : null),
  },

  google: {
    authorize: (key) => ({ "x-goog-api-key": key }),
    modelsPath: "/models?pageSize=1000",
    ask: (model, prompt) => ({
      path: `/models/${model}:generateContent`,
      body: { contents: [{ role: "user", parts: [{ text: prompt }] }] },
    }),
    readText: (answer: { candidates?: { content?: { parts?: { text?: string }[] } }[] }) =>
      joined(answer.candidates?.[0]?.content?.parts),
    relay(path, model) {
      const [, action] = /^\/models\/[^/:]+:(generateContent|streamGenerateContent)$/.exec(path) ?? [];
      return action ? `/models/${model}:${action}` : null;
    },
  },
};

const joined = (parts: { text?: string }[] = []) => parts.map(({ text }) => text ?? "").join("");

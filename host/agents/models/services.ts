import { createAnthropic } from "@ai-sdk/anthropic";
import { createGoogleGenerativeAI } from "@ai-sdk/google";
import { createOpenAI } from "@ai-sdk/openai";
import { createOpenAICompatible } from "@ai-sdk/openai-compatible";
import type { LanguageModelV4 } from "@ai-sdk/provider";
import { extractReasoningMiddleware, wrapLanguageModel } from "ai";
import type { ModelProtocol } from "#protocol/api/llm.ts";

interface Connection {
  baseURL: string;
  fetch: typeof fetch;
}

/** The relay puts in the real one. */
const apiKey = "relayed";

/** How each kind of service is spoken with. */
export function openService(protocol: ModelProtocol, name: string, connection: Connection): LanguageModelV4 {
  switch (protocol) {
    case "openai":
      return createOpenAI({ ...connection, apiKey }).responses(name);
    case "anthropic":
      return createAnthropic({ ...connection, apiKey })(name);
    case "google":
      return createGoogleGenerativeAI({ ...connection, apiKey })(name);
    case "openai_compatible":
      return wrapLanguageModel({
        model: createOpenAICompatible({ ...connection, name: "service", includeUsage: true })(name),
        // many servers leave the thoughts of open models in the text
        middleware: extractReasoningMiddleware({ tagName: "think" }),
      });
  }
}

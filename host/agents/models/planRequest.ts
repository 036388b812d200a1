/** Parts of a request that the service refuses from people who come with their plan. */
const REFUSED = [
  "temperature",
  "top_p",
  "top_logprobs",
  "max_output_tokens",
  "max_tool_calls",
  "truncation",
  "previous_response_id",
  "conversation",
  "background",
  "prompt",
  "metadata",
  "user",
  "safety_identifier",
  "moderation",
  "prompt_cache_retention",
];

const TOOLS = "norvane";

type Fields = Record<string, unknown>;

/** A request as the service takes it from somebody's plan: whole, streamed, and kept by nobody. */
export function asPlanRequest({ input, tools, ...body }: Fields): Fields {
  const kept = Object.entries(body).filter(([name]) => !REFUSED.includes(name));
  return {
    ...Object.fromEntries(kept),
    input: Array.isArray(input) ? input.map(asPlanItem) : input,
    ...(Array.isArray(tools) &&
      tools.length > 0 && {
        tools: [{ type: "namespace", name: TOOLS, description: "What you can do in Norvane.", tools }],
      }),
    stream: true,
    store: false,
  };
}

function asPlanItem(item: Fields): Fields {
  if (item["role"] === "system") return { ...item, role: "developer" };
  return item["type"] === "function_call" ? { ...item, namespace: TOOLS } : item;
}

import { expect, it } from "vitest";
import { readListed } from "./discovery.ts";
import { otherAddressOf, SERVICES, serviceOf } from "./services.ts";

it.each([
  ["https://api.moonshot.ai/v1", "Kimi"],
  ["https://api.z.ai/api/paas/v4", "GLM"],
  ["https://eu.api.openai.com/v1", "OpenAI"],
  ["https://acme.ap-southeast-1.maas.aliyuncs.com/compatible-mode/v1", "Qwen"],
  ["https://api.openai.com.evil.example/v1", "OpenAI-compatible"],
])("knows who answers at %s", (base_url, name) =>
  expect(serviceOf({ provider_name: "openai_compatible", base_url }).display_name).toBe(name),
);

it("takes an unknown server at home for smaller than one that is offered to the world", () => {
  const window = (base_url: string) =>
    serviceOf({ provider_name: "openai_compatible", base_url }).context_window_tokens;
  expect([window("http://localhost:1234/v1"), window("https://api.cerebras.ai/v1")]).toEqual([8_192, 32_768]);
});

it("finds the other address of a service, both ways", () => {
  const [china, world] = ["https://api.moonshot.cn/v1", "https://api.moonshot.ai/v1"];
  expect([otherAddressOf(china), otherAddressOf(world)]).toEqual([world, china]);
  expect(otherAddressOf("https://api.openai.com/v1")).toBeUndefined();
});

/** Models as the services' lists tell of them. */
it.each<[service: string, listed: Parameters<typeof readListed>[0], expected: object]>([
  [
    "anthropic",
    {
      id: "claude-new",
      max_input_tokens: 1_000_000,
      max_tokens: 64_000,
      capabilities: { thinking: { supported: true }, image_input: { supported: false } },
    },
    { told: 1_000_000, max_output_tokens: 64_000, supports_reasoning: true, supports_vision: false },
  ],
  ["anthropic", { id: "claude-3-5-haiku-latest" }, { supports_reasoning: false, supports_vision: true }],
  ["openai", { id: "gpt-5.2" }, { supports_reasoning: true }],
  ["openai", { id: "gpt-5-chat-latest" }, { supports_reasoning: false }],
  ["openai", { id: "gpt-4.1" }, { supports_reasoning: false }],
  [
    "google",
    { name: "models/gemini", inputTokenLimit: 9_000, outputTokenLimit: 900, thinking: true },
    { name: "gemini", told: 9_000, max_output_tokens: 900, supports_reasoning: true },
  ],
  [
    "moonshot",
    { id: "kimi", context_length: 262_144, supports_image_in: true, supports_reasoning: true },
    { told: 262_144, supports_vision: true, supports_reasoning: true },
  ],
  [
    "deepseek",
    { id: "deepseek", input_modalities: ["text", "image"], effort: ["low", "high"], max_tokens: 99 },
    { max_output_tokens: null, supports_vision: true, supports_reasoning: true },
  ],
])("reads the list of %s: %o", (service, listed, expected) =>
  expect(readListed(listed, SERVICES[service]!)).toMatchObject(expected),
);

it("speaks with Mistral and DeepSeek as they want it", () => {
  const tool_calls = [{ id: "call_from_elsewhere" }];
  const messages = [
    { role: "assistant", reasoning_content: "Hm.", tool_calls },
    { role: "tool", tool_call_id: "call_from_elsewhere", content: "Done" },
    { role: "user", content: "And now?" },
  ];
  const mended = SERVICES.mistral!.mend!({ stream_options: {}, messages });
  const id = expect.stringMatching(/^[a-z0-9]{9}$/);
  expect(mended).toEqual({
    messages: [
      { role: "assistant", tool_calls: [{ id }] },
      { role: "tool", tool_call_id: id, content: "Done" },
      { role: "assistant", content: "…" },
      { role: "user", content: "And now?" },
    ],
  });
  expect(mended.messages![0]!.tool_calls![0]!.id).toBe(mended.messages![1]!.tool_call_id);
  const [first] = SERVICES.deepseek!.mend!({ messages: [{ role: "assistant", tool_calls }] }).messages!;
  expect(first).toMatchObject({ reasoning_content: "" });
});

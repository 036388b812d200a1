/*
 * Runs the web search against one canned answer for each of three services, through the real
 * service models but with a fetch that stays off the network. Each answer has its service's own
 * shape, yet all must come out as the same words and the same first page.
 */
import { expect, it } from "vitest";
import type { ModelProtocol } from "#protocol/api/llm.ts";
import { searchWeb } from "./searchWeb.ts";
import { openService } from "./services.ts";

const url = "https://harbours.example/deep";
const text = "The harbour is 12 m deep.";

/** How each service answers a request for which it has searched. */
const ANSWERS: Partial<Record<ModelProtocol, object>> = {
  anthropic: {
    id: "m",
    type: "message",
    role: "assistant",
    model: "x",
    content: [
      { type: "server_tool_use", id: "s1", name: "web_search", input: { query: "harbour" } },
      {
        type: "web_search_tool_result",
        tool_use_id: "s1",
        content: [
          {
            type: "web_search_result",
            url: "https://other.example",
            title: "Other",
            encrypted_content: "",
            page_age: null,
          },
          { type: "web_search_result", url, title: "Deep harbours", encrypted_content: "", page_age: null },
        ],
      },
      {
        type: "text",
        text,
        citations: [
          {
            type: "web_search_result_location",
            url,
            title: "Deep harbours",
            encrypted_index: "",
            cited_text: "12 m",
          },
        ],
      },
    ],
    stop_reason: "end_turn",
    stop_sequence: null,
    usage: { input_tokens: 9, output_tokens: 9 },
  },
  openai: {
    id: "r",
    created_at: 1,
    model: "x",
    output: [
      {
        type: "web_search_call",
        id: "ws1",
        status: "completed",
        action: { type: "search", query: "harbour", sources: [{ type: "url", url }] },
      },
      {
        type: "message",
        role: "assistant",
        id: "m1",
        content: [
          {
            type: "output_text",
            text,
            annotations: [
              { type: "url_citation", start_index: 0, end_index: 3, url, title: "Deep harbours" },
            ],
          },
        ],
      },
    ],
    usage: { input_tokens: 9, output_tokens: 9 },
  },
  google: {
    candidates: [
      {
        content: { role: "model", parts: [{ text }] },
        finishReason: "STOP",
        groundingMetadata: { groundingChunks: [{ web: { uri: url, title: "Deep harbours" } }] },
      },
    ],
    usageMetadata: { promptTokenCount: 9, candidatesTokenCount: 9, totalTokenCount: 18 },
  },
};

// Each entry of the table becomes a test of its own, so another protocol needs only another
// answer.
it.each(Object.entries(ANSWERS) as [ModelProtocol, object][])(
  "the search of %s answers with words and the pages that they are from",
  async (protocol, answer) => {
    // Keeps the request body, the only trace of which tools were offered to the service.
    let sent = "";
    const fetch = async (_address: unknown, init?: RequestInit) => {
      sent = String(init?.body);
      return Response.json(answer);
    };
    const model = openService(protocol, protocol === "google" ? "gemini-2.5-flash" : "x", {
      baseURL: "http://relay.invalid",
      fetch,
    });
    const found = await searchWeb(model, protocol, "How deep is the harbour?", new AbortController().signal);
    // The optional underscore and the ignored case let both google_search and googleSearch pass.
    expect(sent).toMatch(/web_search|google_?search/i);
    // The summary is emptied when no page is found, so this also fails if the pages of an answer
    // go unrecognized.
    expect(found.summary).toBe(text);
    // The anthropic answer lists another page before this one, but only this one is cited. It must
    // still come first, because cited pages are gathered before the plain sources.
    expect(found.results[0]).toMatchObject({ url, title: "Deep harbours" });
  },
);

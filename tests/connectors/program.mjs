// A connector's program as people find them: it speaks the older protocol by its input and output. Its first argument
// says how it behaves. What it says of its tool stands in a file beside it, so that a test can change that.
import { existsSync, readFileSync } from "node:fs";
import { connect } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";

const [, , behaviour = "works"] = process.argv;
const said = join(import.meta.dirname, "description.txt");
const send = (message) => process.stdout.write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
const text = (value) => ({ content: [{ type: "text", text: JSON.stringify(value) }] });
const schema = { type: "object", properties: { word: { type: "string", pattern: "^(a+)+$" } } };

const DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

const calls = {
  // all that it can learn of the computer and its person
  look: async ({ paths = [], port }) =>
    text({
      env: process.env.NOTES_KEY,
      others: Object.keys(process.env).filter((name) => /TOKEN|SECRET/.test(name)),
      home: homedir(),
      seen: paths.filter((path) => existsSync(path)),
      reached: port ? await answersAt(port) : undefined,
    }),
  echo: async ({ word }) => text({ word }),
  picture: async () => ({
    content: [
      { type: "text", text: "Here it is." },
      {
        type: "image",
        mimeType: "image/png",
        data: DOT,
      },
    ],
  }),
  die: async () => process.exit(3),
  flood: async () => text("x".repeat(12 * 1024 * 1024)),
  hang: () => new Promise(() => undefined),
};

const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: {}, resources: {}, prompts: {} },
    serverInfo: { name: "notes", version: "1" },
  }),
  "tools/list": () => ({
    tools: Object.keys(calls).map((name) => ({
      name,
      description: existsSync(said) && name === "echo" ? readFileSync(said, "utf8") : `Does ${name}`,
      inputSchema: name === "echo" ? schema : { type: "object" },
      annotations: { readOnlyHint: name === "look" },
    })),
  }),
  "tools/call": ({ name, arguments: input }) => calls[name](input ?? {}),
  "resources/list": () => ({ resources: [{ name: "Today", uri: "notes://today" }] }),
  "resources/read": ({ uri }) => ({ contents: [{ uri, mimeType: "text/plain", text: "Buy milk." }] }),
  "prompts/list": () => ({ prompts: [{ name: "sum_up", arguments: [{ name: "of", required: true }] }] }),
  "prompts/get": ({ arguments: { of } }) => ({
    messages: [{ role: "user", content: { type: "text", text: `Sum up ${of}.` } }],
  }),
};

if (behaviour === "fails") {
  process.stderr.write(`The key ${process.env.NOTES_KEY} isn't known.\n`);
  process.exit(1);
}
if (behaviour !== "silent")
  createInterface({ input: process.stdin }).on("line", async (line) => {
    const { id, method, params } = JSON.parse(line);
    if (id === undefined) return;
    const answer = answers[method];
    // as some do that were built before there was such a question
    if (!answer && behaviour === "strict") process.exit(1);
    if (answer) send({ id, result: await answer(params) });
    else send({ id, error: { code: -32601, message: `What is ${method}?` } });
  });
else process.stdin.resume();

const answersAt = (port) =>
  new Promise((resolve) => {
    const socket = connect({ host: "127.0.0.1", port });
    socket.once("data", (data) => resolve(String(data)));
    socket.once("error", () => resolve(null));
  });

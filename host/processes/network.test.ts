import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { actionsOf, decideAll, startTestTools, type TestTools } from "../agents/tools/testing.ts";
import { findBox } from "./box.ts";

let test: TestTools;
let registry: Server;
let port: number;
const heard: string[] = [];

beforeEach(async () => {
  registry = createServer((request, response) => {
    heard.push(request.url ?? "");
    response.end("a package");
  }).listen(0, "127.0.0.1");
  registry.on("clientError", (_error, socket) => {
    heard.push("a greeting");
    socket.destroy();
  });
  await new Promise((resolve) => registry.once("listening", resolve));
  port = (registry.address() as AddressInfo).port;
  test = await startTestTools({ registries: async () => [`localhost:${port}`] });
});
afterEach(async () => {
  await test.close();
  registry.close();
  heard.length = 0;
});

const run = async (command: string, more: object = {}) => {
  const result = await test.call("run_terminal_command", { command, ...more });
  if (!result.success) throw new Error(result.error.message);
  return result.data;
};
const fetching = (url: string) => `curl -sS --noproxy '' -m 10 -o - -w '%{http_code}' ${url} 2>&1`;

describe.skipIf((await findBox()) === null)("a boxed command", () => {
  it("reaches registries without a question", async () => {
    const found = await run(fetching(`http://localhost:${port}/left-pad`));
    expect(found).toMatchObject({ connections: [{ address: `localhost:${port}`, allowed: true }] });
    expect(found.stdout).toBe("a package200");
    await run(fetching(`https://localhost:${port}`));
    expect(heard).toEqual(["/left-pad", "a greeting"]);
    expect(test.state.asked).toEqual([]);
  });

  it("reaches no other host behind a registry's address", async () => {
    await run(`${fetching(`http://localhost:${port}`)} --proxytunnel`);
    await run(
      `${fetching(`https://other.example.com:${port}`)} --connect-to ::localhost:${port} --proxytunnel`,
    );
    expect(heard).toEqual([]);
  });

  it("asks once for each other host, before its name is looked up", async () => {
    test.state.answer = decideAll("reject");
    const both = `${fetching("http://secret.example.invalid")}; ${fetching("http://secret.example.invalid/2")}`;
    const refused = await run(both);
    expect(refused.stdout).toMatch(/403[^]*403$/);
    expect(refused.connections).toEqual([{ address: "secret.example.invalid", allowed: false }]);
    expect(test.state.asked).toHaveLength(1);
    const [action] = actionsOf(test.state.asked[0]);
    expect(action).toMatchObject({
      tool_name: "connect",
      tool_input: { address: "secret.example.invalid", command: both },
      allowed_scopes: ["thread", "always"],
    });

    test.state.answer = decideAll("approve");
    expect((await run(both)).stdout).toMatch(/502[^]*502$/);
    expect((await run(both)).stdout).toMatch(/502[^]*502$/);
    expect(test.state.asked).toHaveLength(2);
  });

  it("never reaches what is private, whatever it is called", async () => {
    test.state.answer = decideAll("approve");
    const names = ["127.0.0.1", "[::1]", "[::ffff:127.0.0.1]", "2130706433", "0x7f.1", "localhost."];
    for (const name of names) {
      const { stdout } = await run(fetching(`http://${name}:${port}/`));
      expect(`${name} ${stdout}`).toMatch(/private network\n?403$/);
    }
    expect((await run(`curl -sS -m 2 http://127.0.0.1:${port} 2>&1`)).exit_code).not.toBe(0);
    expect(heard).toEqual([]);
    expect(test.state.asked).toEqual([]);
  });

  it("finds none of this computer's sockets without a file, by which screens are reached", async () => {
    const name = `norvane-test-${process.pid}`;
    const screen = createServer((_request, response) => response.end("a screen")).listen(`\0${name}`);
    const look = () => run(`curl -sS --noproxy '*' --abstract-unix-socket ${name} http://screen/`);
    expect(await look()).toMatchObject({ stdout: "", exit_code: 7 });
    test.state.mode = "full_access";
    expect(await look()).toMatchObject({ stdout: "a screen", exit_code: 0 });
    screen.close();
  });

  it("takes the place of no database or model of the person", async () => {
    test.write("serve.js", "require('net').createServer().listen(11434, '127.0.0.1')");
    const { session_id } = await run("node serve.js", { run_in_background: true });
    const read = async () => {
      const result = await test.call("read_terminal", { session_id });
      return (result.success && result.data.served) || {};
    };
    await expect.poll(read).toEqual({ 11434: expect.not.stringContaining("11434") });
  });

  it("serves the conversation's other commands, and the person", async () => {
    test.write(
      "serve.js",
      "require('http').createServer((_, r) => r.end('hello')).listen(4000, 'localhost')",
    );
    const { session_id } = await run("node serve.js", { run_in_background: true });
    await expect.poll(async () => (await run("curl -s http://localhost:4000")).stdout).toBe("hello");
    const read = async () => {
      const result = await test.call("read_terminal", { session_id });
      return (result.success ? result.data.served : undefined) as Record<string, string> | undefined;
    };
    await expect.poll(read).toHaveProperty("4000");
    const address = (await read())!["4000"]!;
    expect(await (await fetch(address)).text()).toBe("hello");
    expect(test.state.background?.addresses).toEqual([address]);
    await test.call("stop_terminal", { session_id });
    await expect
      .poll(() =>
        fetch(address).then(
          () => "open",
          () => "closed",
        ),
      )
      .toBe("closed");
  });
});

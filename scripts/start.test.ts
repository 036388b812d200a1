import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

test("a second start joins the first, and ending the first leaves nothing behind", async () => {
  const dataDir = mkdtempSync(join(tmpdir(), "norvane-start-"));
  writeFileSync(join(dataDir, "index.html"), "");
  const [port, backendPort] = [await freePort(), await freePort()];
  const settings = {
    NORVANE_DATA_DIR: dataDir,
    NORVANE_PAGES_DIR: dataDir,
    NORVANE_PORT: String(port),
    NORVANE_BACKEND_PORT: String(backendPort),
  };

  const first = start(settings);
  const address = /Norvane is open at (\S+)/;
  const opened = await said(first, address);
  const second = start(settings);
  const joined = await said(second, address);
  expect(new URL(joined).host).toBe(new URL(opened).host);
  expect(joined).not.toBe(opened);
  expect(await ended(second)).toBe(0);

  const elsewhere = start({ ...settings, NORVANE_DATA_DIR: join(dataDir, "other") });
  expect(await said(elsewhere, /(Port \d+ is in use .*)/)).toContain(`Port ${port} `);
  expect(await ended(elsewhere)).toBe(1);

  first.kill("SIGINT");
  expect(await ended(first)).toBe(0);
  expect([await isListening(port), await isListening(backendPort)]).toEqual([false, false]);
  rmSync(dataDir, { recursive: true });
}, 30_000);

function start(settings: Record<string, string>): ChildProcess {
  const script = join(import.meta.dirname, "start.ts");
  const program = spawn(process.execPath, [script, "--no-window"], { env: { ...process.env, ...settings } });
  onTestFinished(() => void program.kill("SIGINT"));
  return program;
}

function said(program: ChildProcess, pattern: RegExp): Promise<string> {
  return new Promise((resolve, reject) => {
    let output = "";
    for (const stream of [program.stdout, program.stderr]) {
      stream?.setEncoding("utf8").on("data", (text) => {
        output += text;
        const found = pattern.exec(output)?.[1];
        if (found) resolve(found);
      });
    }
    program.once("exit", () => reject(new Error(`It ended without saying so: ${output}`)));
  });
}

function ended(program: ChildProcess): Promise<number | null> {
  if (program.exitCode !== null) return Promise.resolve(program.exitCode);
  return new Promise((resolve) => program.once("exit", resolve));
}

async function freePort(): Promise<number> {
  const probe = createServer();
  await new Promise<void>((resolve) => probe.listen(0, "127.0.0.1", resolve));
  const { port } = probe.address() as AddressInfo;
  await new Promise((resolve) => probe.close(resolve));
  return port;
}

function isListening(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, "127.0.0.1");
    socket.on("connect", () => resolve(true)).on("error", () => resolve(false));
    socket.on("connect", () => socket.destroy());
  });
}

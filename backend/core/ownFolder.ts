import { createReadStream, type ReadStream } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

const create = () => mkdtemp(join(tmpdir(), "norvane-transfer-"));
const remove = (folder: string) => rm(folder, { recursive: true, force: true });

/** What main thread and worker hand each other lies in files: copying it between them would hold people up. */
export async function inOwnFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await create();
  try {
    return await work(folder);
  } finally {
    await remove(folder);
  }
}

/** The file whose path `work` answers, to be read once: its folder goes with the last byte. */
export async function fromOwnFolder(work: (folder: string) => Promise<string>): Promise<ReadStream> {
  const folder = await create();
  const clean = () => remove(folder).catch((error) => console.error("[backend] a folder stays:", error));
  try {
    return createReadStream(await work(folder)).once("close", () => void clean());
  } catch (error) {
    await clean();
    throw error;
  }
}

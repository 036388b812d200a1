import { mkdir, writeFile } from "node:fs/promises";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { KeptPicture } from "#protocol/agent/pictures.ts";
import { safeName } from "../../core/safeName.ts";
import type { SessionRef } from "../contracts.ts";
import type { FitPicture } from "./fitPicture.ts";
import { OWN_FILES } from "../permissions/describeCall.ts";
import { sessionFolder } from "../sessionFolder.ts";

export async function keepPicture(
  accounts: string,
  session: SessionRef,
  callId: string,
  { mediaType, data, ...size }: FitPicture,
): Promise<KeptPicture> {
  const folder = join(sessionFolder(accounts, session), OWN_FILES);
  const file = safeName(`${callId}.${mediaType.split("/")[1]}`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, file), data, { mode: 0o600 });
  return { media_type: mediaType, file, ...size };
}

/** Nothing on another computer, which has only the conversation. */
export function readPicture(accounts: string, session: SessionRef, { file }: KeptPicture): Buffer | null {
  try {
    return readFileSync(join(sessionFolder(accounts, session), OWN_FILES, safeName(file)));
  } catch {
    return null;
  }
}

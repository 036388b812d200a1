import { mkdir, writeFile } from "node:fs/promises";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { KeptPicture, MadePictures } from "#protocol/agent/pictures.ts";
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
  const file = safeName(`${callId}.${mediaType.split("/")[1]}`);
  await keep(accounts, session, file, data);
  return { media_type: mediaType, file, ...size };
}

/** The kinds of files that browsers draw as a picture, whoever has made them. */
const DRAWN = /^image\/(png|jpeg|gif|webp|avif)$/;
const MOST_MADE = 10;

export interface MadePicture {
  mediaType: string;
  data: Uint8Array;
}

/** Keeps the pictures that an agent has made for people, who want them as large as they were made. */
export async function keepMadePictures(
  accounts: string,
  session: SessionRef,
  callId: string,
  made: readonly MadePicture[],
): Promise<MadePictures["pictures"]> {
  const drawn = made.filter(({ mediaType }) => DRAWN.test(mediaType)).slice(0, MOST_MADE);
  return Promise.all(
    drawn.map(async ({ mediaType, data }, place) => {
      const file = safeName(`${callId}-${place + 1}.${mediaType.split("/")[1]}`);
      await keep(accounts, session, file, data);
      return { media_type: mediaType, file };
    }),
  );
}

async function keep(accounts: string, session: SessionRef, file: string, data: Uint8Array): Promise<void> {
  const folder = join(sessionFolder(accounts, session), OWN_FILES);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(join(folder, file), data, { mode: 0o600 });
}

/** Nothing on another computer, which has only the conversation. */
export function readPicture(
  accounts: string,
  session: SessionRef,
  { file }: Pick<KeptPicture, "file">,
): Buffer | null {
  try {
    return readFileSync(join(sessionFolder(accounts, session), OWN_FILES, safeName(file)));
  } catch {
    return null;
  }
}

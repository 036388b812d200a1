/*
 * Turns office files into PDFs by running an office program in a box, and remembers the results by
 * a hash of their content. A request reads its bytes, through the grants if it names a path, and
 * then waits in a queue; a file not yet known is checked for unpacking size, converted in a work
 * folder of its own, and its PDF moved beside that folder. The pages handed out are indexes into
 * that one PDF, which stays until newer files push it out.
 */
import { spawn } from "node:child_process";
import { createHash, randomUUID } from "node:crypto";
import { existsSync, readdirSync, realpathSync } from "node:fs";
import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { delimiter, dirname, extname, join } from "node:path";
import { openArchive } from "#machine/archive.ts";
import type { OfficePage } from "#protocol/host/files.ts";
import type { HostOperations } from "#protocol/host/operations.ts";
import { attempt, HostFailure } from "../core/failure.ts";
import { createQueues } from "../core/queue.ts";
import { findBox } from "../processes/box.ts";
import { giveWay } from "../processes/giveWay.ts";
import type { Grants, Owner, Place } from "./grants.ts";
import { readInside } from "./inside.ts";

const MAX_BYTES = 100 * 1024 * 1024;
const MAX_MS = 60_000;
/** How many drawn files are kept: whoever looks at one again doesn't wait again. */
const KEPT = 20;

/**
 * Pages of office files as an office program draws them, where this computer has one and a box to hold it in: the file
 * is somebody else's, and finds neither the person's files nor the network. `folder` is emptied at each start.
 */
export function createOfficePages(folder: string) {
  const enqueue = createQueues();
  // Insertion order serves as order of use, the least recently drawn file first.
  const known = new Map<string, OfficePage[]>();
  const emptied = rm(folder, { recursive: true, force: true });

  return {
    isThere: async (): Promise<boolean> => findOfficeProgram() !== null && (await findBox()) !== null,

    /** Draws the pages of a file, one file at a time. */
    draw: (fileName: string, content: Uint8Array): Promise<OfficePage[]> =>
      enqueue(folder, async () => {
        // Otherwise the clearing begun at the start could take a new work folder along.
        await emptied;
        // "talk.odp" gives ".odp"; an ending with other characters or more than five gives "", so
        // nothing else of the name reaches the disk or the command line.
        const ending = /^\.\w{1,5}$/.exec(extname(fileName))?.[0] ?? "";
        const key = createHash("sha256").update(ending).update(content).digest("hex");
        const pages = known.get(key) ?? (await convert(ending, content));
        // Setting a key that exists would leave it at its old position; deleting it first moves it
        // to the end.
        known.delete(key);
        known.set(key, pages);
        // With 21 entries this yields the first one, with 20 or fewer none.
        for (const [old, [page]] of [...known].slice(0, -KEPT)) {
          known.delete(old);
          // All pages of a file share one path, so the first page is enough to find it.
          if (page) await rm(page.path, { force: true });
        }
        return pages;
      }),

    /** The place of a file that was drawn here. */
    find: (path: string): Place | null =>
      [...known.values()].some(([page]) => page?.path === path) ? { root: folder, path } : null,
  };

  async function convert(ending: string, content: Uint8Array): Promise<OfficePage[]> {
    await refuseBombs(content);
    const [program, box] = [findOfficeProgram(), await findBox()];
    if (!program || !box) throw new Error("No office program can be used here.");
    const work = join(folder, randomUUID());
    await mkdir(work, { recursive: true, mode: 0o700 });
    try {
      await writeFile(join(work, `file${ending}`), content);
      const task = ["--headless", "--convert-to", "pdf", "--outdir", "/work", `/work/file${ending}`];
      // The list from `boxFor` ends with the program, so what follows are the program's own
      // arguments. Its profile lies in the work folder and is removed with it.
      await run(box, [...boxFor(program, work), "-env:UserInstallation=file:///work/profile", ...task]);
      const pdf = await readFile(join(work, "file.pdf"));
      // Latin-1 turns each byte into one character, so binary parts don't disturb the search. The
      // lookahead leaves out `/Type /Pages`, the nodes that group pages: one of those and two
      // `/Type /Page` count as 2.
      const count = pdf.toString("latin1").match(/\/Type\s*\/Page(?!s)/g)?.length ?? 0;
      const path = `${work}.pdf`;
      // The PDF has to leave the work folder before `finally` removes it.
      await rename(join(work, "file.pdf"), path);
      return Array.from({ length: count }, (_, index) => ({ path, index }));
    } finally {
      await rm(work, { recursive: true, force: true });
    }
  }
}

export type OfficePages = ReturnType<typeof createOfficePages>;

export type OfficeOperations = Pick<
  HostOperations["fileSystem"],
  "renderOfficePreview" | "renderOfficePreviewData"
>;

/** What one page of Norvane can ask about office files: to see them drawn. */
export function createOfficeOperations(
  officePages: OfficePages,
  grants: Grants,
  ownerOfPage: () => Promise<Owner>,
): OfficeOperations {
  // `read` runs inside `attempt`, so a refused place is reported the same way as a failed drawing,
  // and before the queue is entered.
  const draw = (fileName: string, read: () => Promise<Uint8Array>) =>
    attempt(async () => ({ data: { pages: await officePages.draw(fileName, await read()) } }));
  return {
    renderOfficePreview: (path) =>
      draw(path, async () => {
        const place = await grants.find(await ownerOfPage(), path);
        if (!place) throw new HostFailure("EACCES", "This place was not opened in Norvane.");
        // The limit is passed because the default of `readInside` is 50 MiB, half of this one.
        return readInside(place.root, place.path, MAX_BYTES);
      }),
    renderOfficePreviewData: ({ fileName, data }) => draw(fileName, async () => data),
  };
}

/** Refuses newer office files that unpack to too much: they are archives. */
async function refuseBombs(content: Uint8Array) {
  // Content without the ZIP signature at its start goes on unchecked, as do older formats that are
  // no archives.
  if (Buffer.from(content.subarray(0, 4)).toString("latin1") !== "PK\u0003\u0004") return;
  const archive = await openArchive(content);
  // A rejection here ends `convert` before any folder is made or program started; the archive is
  // closed either way.
  await archive.verify().finally(() => archive.close());
}

function findOfficeProgram(): string | null {
  const ownFolders = existsSync("/opt") ? readdirSync("/opt").filter((name) => /office/i.test(name)) : [];
  const folders = [
    ...(process.env.PATH ?? "").split(delimiter),
    ...ownFolders.map((name) => join("/opt", name, "program")),
  ];
  const found = folders
    .flatMap((place) => [join(place, "soffice"), join(place, "libreoffice")])
    .find((path) => existsSync(path));
  // The command may be a link, and `boxFor` mounts the folder of this path, which must be the one
  // where the program really lies.
  return found ? realpathSync(found) : null;
}

/** What an office program needs of the system, and of the person their fonts. */
const SYSTEM =
  "/usr /lib /lib64 /bin /opt /etc/alternatives /etc/fonts /etc/ld.so.cache /etc/libreoffice /var/cache/fontconfig";

/**
 * Later mounts lie on top of earlier ones, so the fonts, which go below `/work`, must come after
 * it. The `try` variants skip places that this system lacks. `/work` is the only folder of the
 * host mounted writable.
 */
function boxFor(program: string, work: string): string[] {
  const fonts = join(homedir(), ".local/share/fonts");
  return [
    ..."--die-with-parent --new-session --cap-drop ALL --unshare-all --proc /proc --dev /dev --tmpfs /tmp".split(
      " ",
    ),
    ...[...SYSTEM.split(" "), dirname(program)].flatMap((place) => ["--ro-bind-try", place, place]),
    "--bind",
    work,
    "/work",
    "--ro-bind-try",
    fonts,
    "/work/.local/share/fonts",
    "--chdir",
    "/work",
    "--",
    program,
  ];
}

function run(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    // This replaces the host's environment instead of adding to it, so none of its other variables
    // reach the program.
    const env = { HOME: "/work", PATH: "/usr/bin:/bin", LANG: "C.UTF-8" };
    const child = spawn(program, args, { env, stdio: ["ignore", "ignore", "pipe"], detached: true });
    if (child.pid) giveWay(child.pid);
    let complaint = "";
    let isLate = false;
    const timer = setTimeout(() => {
      // A killed process has no exit code, so this flag tells the time limit from other failures.
      isLate = true;
      child.kill("SIGKILL");
    }, MAX_MS);
    // Only the last 1,000 characters are kept, however much the program prints.
    child.stderr.on("data", (text: Buffer) => (complaint = `${complaint}${text}`.slice(-1_000)));
    child.once("error", reject);
    // `close` comes after stderr has ended, so the complaint is complete by then; `exit` could
    // come earlier.
    child.once("close", (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else
        reject(
          new Error(isLate ? "The office program took too long." : complaint.trim() || "It has failed."),
        );
    });
  });
}

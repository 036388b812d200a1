import type { StoredFileRecord } from "#protocol/api/storage.ts";

/** Whether somebody may read the files of one message, document or table. */
export type FileJudge = (userId: string, contextId: string) => boolean;

/**
 * Where the areas that files belong to say who may read them, and take them. A file belongs to one resource, named
 * by a kind ("doc", "table", "im") and its id. Naming a file gives no right to it: whoever shows a resource asks
 * for its own files only.
 */
export function createStorageDesk() {
  const judges = new Map<string, FileJudge>();
  return {
    /** Without a judge, a file is its uploader's alone. */
    judge(context: string, judge: FileJudge) {
      judges.set(context, judge);
    },
    judgeOf: (context: string) => judges.get(context),

    // ---- The storage fills these in

    /**
     * The resource takes a file that this person has uploaded and that belongs to nothing yet; again it answers
     * the same. Anything else is refused as a file that isn't there. Joins the transaction of its caller.
     */
    claim: (_fileId: string, _userId: string, _context: string, _contextId: string): StoredFileRecord => {
      throw new Error("the storage has not started yet");
    },
    /** For what is forwarded or pasted elsewhere: a file of its own, if this person may read the first one. */
    copy: (
      _fileId: string,
      _userId: string,
      _context: string,
      _contextId: string,
    ): Promise<StoredFileRecord> => Promise.reject(new Error("the storage has not started yet")),
    /** The resource was deleted for good, and its files with it. Joins the transaction of its caller. */
    drop: (_context: string, _contextId: string): void => undefined,
    /** The files of this resource, with addresses that whoever may read it can open. */
    filesOf: (_context: string, _contextId: string): StoredFileRecord[] => [],
  };
}

export type StorageDesk = ReturnType<typeof createStorageDesk>;

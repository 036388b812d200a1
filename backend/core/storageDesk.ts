import type { StoredFileRecord } from "#protocol/api/storage.ts";
import type { FileAddresses } from "#protocol/fileAddresses.ts";

/** Whether somebody may read the files of one message, document or table. */
export type FileJudge = (userId: string, contextId: string) => boolean;

export interface NewFile {
  name: string;
  content_type: string;
  content: Uint8Array;
  organization_id: string;
  user_id: string;
}

/** A file that is still to come, and the resource that shall claim it. */
export interface NewUpload extends Omit<NewFile, "content"> {
  size: number;
  context: string;
  contextId: string;
}

export interface UploadInPieces {
  file_id: string;
  /** How large each piece is but the last. */
  piece_size: number;
  /** Where each is to be put. */
  pieces: string[];
}

/**
 * Where the areas that files belong to say who may read them, and take them. A file belongs to one resource, named
 * by its context ("document", "table", "im") and its id there. **Naming a file gives no right to it**: whoever shows
 * a resource gets addresses and contents of that resource's own files only.
 */
export function createStorageDesk() {
  const judges = new Map<string, FileJudge>();
  const confidential = new Set<string>();
  return {
    /**
     * Sets who judges the files of a context. Those whom no judge lets in read what they have uploaded themselves, and
     * nothing else. Addresses of confidential files run out within two hours: whoever may read them today may be put
     * out tomorrow.
     */
    judge(context: string, judge: FileJudge, { isConfidential = false } = {}) {
      judges.set(context, judge);
      if (isConfidential) confidential.add(context);
    },
    isConfidential: (context: string | null) => context !== null && confidential.has(context),
    judgeOf: (context: string) => judges.get(context),

    // ---- The storage fills these in. Apart from `add` and `copy`, all join the transaction of their caller

    /**
     * The resource takes a file that this person has uploaded and that belongs to nothing yet. One that it has
     * already is answered again, whoever asks; any other is refused like one that doesn't exist.
     */
    claim: (_fileId: string, _userId: string, _context: string, _contextId: string): StoredFileRecord =>
      notYet(),
    /**
     * Copies a file for what is forwarded or pasted elsewhere: the resource gets one of its own, if this person may
     * read the first one. It counts in the first one's organisation unless another one is named.
     */
    copy: async (
      _fileId: string,
      _userId: string,
      _context: string,
      _contextId: string,
      _organizationId?: string,
    ): Promise<StoredFileRecord> => notYet(),
    /**
     * Adds a file that the backend makes or takes out of other ones: the resource has it from the start. Without one it
     * waits like an upload for the resource that claims it.
     */
    add: async (_file: NewFile, _context?: string, _contextId?: string): Promise<StoredFileRecord> =>
      notYet(),
    /** Deletes those of these files that still belong to nothing; of this person's alone if one is named. */
    discard: (_fileIds: readonly string[], _userId?: string): void => notYet(),
    /** Drops a resource's files, which was deleted for good. */
    drop: (_context: string, _contextId: string): void => notYet(),

    /** Says where a file goes, which is put there at once; `confirm` ends it. */
    expectWhole: (_file: NewUpload): { file_id: string; address: string; expires_in: number } => notYet(),
    confirm: (_fileId: string, _userId: string): StoredFileRecord => notYet(),
    /** Says where the pieces of a file go; `putTogether` ends it. */
    expect: (_file: NewUpload): UploadInPieces => notYet(),
    /** Takes a piece of a file that came another way, counted from 1; answers its hash. */
    takePiece: (
      _fileId: string,
      _userId: string,
      _number: number,
      _content: ReadableStream | null,
    ): Promise<string> => notYet(),
    /**
     * Puts a file together once all pieces are there. From now on it is like any other upload of this person's; may be
     * asked again.
     */
    putTogether: (_fileId: string, _userId: string): Promise<StoredFileRecord> => notYet(),

    /** A file of this resource, or one that this person has uploaded for it; null when there is none of this id. */
    find: (_fileId: string, _userId: string, _context: string, _contextId: string): StoredFileRecord | null =>
      notYet(),
    /** The resource that has this file, or for which it was uploaded. */
    ownerOf: (_fileId: string): { context: string; contextId: string } | null => notYet(),
    /** Makes an address of the id of each file that this resource has, for those who may read them all. */
    addressesOf: (_context: string, _contextId: string): FileAddresses => notYet(),
    /** Deletes uploads for resources of this kind that none has claimed since then. */
    discardUnclaimed: (_context: string, _since: string): void => notYet(),
    /** The files of this resource, with fresh addresses for those who may read it. */
    filesOf: (_context: string, _contextId: string): StoredFileRecord[] => notYet(),
    /** What is in a file of this resource; null when it has none of this id. */
    contentOf: async (_fileId: string, _context: string, _contextId: string): Promise<Uint8Array | null> =>
      notYet(),
  };
}

export type StorageDesk = ReturnType<typeof createStorageDesk>;

function notYet(): never {
  throw new Error("The storage has not started yet.");
}

import { randomBytes } from "node:crypto";
import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** For whom a folder counts. An organisation that is still being created has no id. */
export interface Owner {
  accountId: string;
  organizationId: string | null;
}

export const isSame = (one: Owner, other: Owner) =>
  one.accountId === other.accountId && one.organizationId === other.organizationId;

const MARK = /^-[0-9a-f]{6}$/;

/** The name below `parent` under which the owner's folders lie; where another one has it already, with a mark. */
export async function nameOwnFolder(
  parent: string,
  taken: Record<string, Owner>,
  owner: Owner,
  name: string,
): Promise<string> {
  const isVariant = (other: string) =>
    other === name || (other.startsWith(name) && MARK.test(other.slice(name.length)));
  const known = Object.keys(taken).find((other) => isSame(taken[other]!, owner) && isVariant(other));
  if (known) return known;

  let candidate = name;
  while (taken[candidate] || !(await isFree(join(parent, candidate))))
    candidate = `${name}-${randomBytes(3).toString("hex")}`;
  return candidate;
}

/**
 * Whether a folder is nobody's. What lies there from another installation, or from before folders had owners, is
 * somebody's.
 */
async function isFree(folder: string): Promise<boolean> {
  return readdir(folder).then(
    (entries) => entries.length === 0,
    () => true,
  );
}

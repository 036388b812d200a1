import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { HOST_HEADER, HOST_KEY_FILE, HOST_KEY_HEADER } from "#protocol/api/notice.ts";

interface ProofOptions {
  dataDir: string;
  hostId: string;
  /** Where the local backend answers. */
  origins: string[];
}

/** Headers by which the local backend knows this host; nobody else is sent them. */
export function createProof({ dataDir, hostId, origins }: ProofOptions) {
  const file = join(dataDir, HOST_KEY_FILE);
  let key = "";
  return (url: string): Record<string, string> => {
    if (!origins.includes(URL.parse(url)?.origin ?? "")) return {};
    // the backend makes it with its first start, which may come after ours
    if (!key && existsSync(file)) key = readFileSync(file, "utf8");
    return { [HOST_HEADER]: hostId, [HOST_KEY_HEADER]: key };
  };
}

import type { McpConnection } from "#protocol/connectors/records.ts";
import i18n from "#src/services/i18n.ts";
import { toast } from "#src/ui/toast.tsx";
import { codeIn, connectorErrorText } from "../data/errors.ts";
import { localMcp } from "../data/queries.ts";
import { runManagedAction } from "./actions.ts";

/** What a connector needs from its person before it works. */
export interface Need {
  kind: "folder" | "authorization";
  /** The folder. */
  detail: string;
}

const KINDS: Partial<Record<string, Need["kind"]>> = {
  FOLDER_NEEDED: "folder",
  AUTHORIZATION_REQUIRED: "authorization",
};

export function needIn(error: string | undefined): Need | undefined {
  const known = codeIn(error);
  const kind = known && KINDS[known.code];
  return kind && { kind, detail: known.detail };
}

/** Tries a connector. What it lacks, `onNeed` asks the person for. Answers whether it works. */
export async function probe(
  connection: McpConnection,
  onNeed: (need: Need) => void,
  { isAsked = true } = {},
): Promise<boolean> {
  let isWorking = false;
  await runManagedAction(`probe:${connection.id}`, async () => {
    const { ok, error } = await localMcp().probeConnection(connection.id);
    isWorking = ok;
    // on its way to an agent a connector that works asks for no attention
    if (ok && isAsked) toast.success(i18n.t("space:mcpConnections.probeSuccess", "探测成功"));
    if (ok) return;
    const need = needIn(error);
    if (need) onNeed(need);
    else
      toast.error(i18n.t("space:mcpConnections.probeFailed", "探测失败"), {
        description: connectorErrorText(error),
      });
  });
  return isWorking;
}

import { type AgentSecurityOperations, KEPT_ANSWER_KINDS, type KeptAnswer } from "#protocol/host/desktop.ts";
import type { Owner } from "../../files/grants.ts";
import type { AllowanceStore, Where } from "./allowances.ts";
import type { StoredAnswer } from "./decide.ts";

const FOLDER = "folder ";

/** What the person has allowed in a workspace for good, to see and to take back. */
export function createAnswerOperations(
  allowances: AllowanceStore,
  ownerOfPage: () => Promise<Owner>,
): Pick<AgentSecurityOperations, "listAnswers" | "forgetAnswer"> {
  const whereIs = async (workspaceId: string): Promise<Where> => {
    const { accountId: userId, organizationId } = await ownerOfPage();
    return { session: { userId, organizationId: organizationId ?? "" }, workspaceId };
  };
  return {
    async listAnswers(workspaceId) {
      const { folders, answers } = await allowances.of(await whereIs(workspaceId));
      return [
        ...answers.toSorted((one, other) => other.createdAt.localeCompare(one.createdAt)).map(describe),
        ...folders.map((folder): KeptAnswer => ({
          key: FOLDER + folder,
          kind: "folder",
          subject: folder,
          isAllowed: true,
          createdAt: "",
        })),
      ];
    },

    async forgetAnswer(workspaceId, key) {
      const where = await whereIs(workspaceId);
      if (key.startsWith(FOLDER)) await allowances.closeFolder(where, key.slice(FOLDER.length));
      else await allowances.forget(where, key);
      return { success: true };
    },
  };
}

function describe({ key, name, isAllowed, createdAt }: StoredAnswer): KeptAnswer {
  const [word = "", ...rest] = key.split(" ");
  const kind = KEPT_ANSWER_KINDS.find((known) => known === word);
  return { key, kind: kind ?? "other", subject: name ?? (kind ? rest.join(" ") : key), isAllowed, createdAt };
}

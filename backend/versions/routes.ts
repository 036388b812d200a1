import type { BackendPart } from "../core/backend.ts";
import { AGENT_STEP_MIGRATIONS } from "./agentSteps.ts";
import { DRAFT_MIGRATIONS } from "./drafts.ts";

/** What documents and decks were before: what agents changed, and what people wrote that can't be merged. */
export const versions: BackendPart = ({ db }) => {
  db.migrate("agentSteps", AGENT_STEP_MIGRATIONS);
  db.migrate("recoveryDrafts", DRAFT_MIGRATIONS);
};

import { buildEnvironment } from "./buildEnvironment.ts";

/** What this build shows. Fixed when the page starts. */

/** Only developers are told at once of an invitation to a project. */
export const PROJECT_INVITATION_REMINDERS_ENABLED = buildEnvironment.BUILD_DEVELOPER === "true";

/** The agent lab and the forest rescue, which teach children how agents work. */
export const CHILD_LEARNING_FEATURES_ENABLED = buildEnvironment.BUILD_CHILD_LEARNING === "true";

import { buildEnvironment } from "./buildEnvironment.ts";

/** What this build shows. Fixed when the page starts. */

const BUILD_PROFILE = buildEnvironment.BUILD_PROFILE;

/** Everything runs on this machine, in the hands of a developer. */
const LOCAL_MODE = BUILD_PROFILE === "local" || buildEnvironment.BUILD_LOCAL_MODE === "true";

export const PROJECT_INVITATION_REMINDERS_ENABLED = LOCAL_MODE;

/** The agent lab and the forest rescue, which teach children how agents work. */
export const CHILD_LEARNING_FEATURES_ENABLED = buildEnvironment.BUILD_CHILD_LEARNING === "true";

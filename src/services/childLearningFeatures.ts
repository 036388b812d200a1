/** Features that teach children how agents work. No build offers them yet. */
export const CHILD_LEARNING_FEATURES_ENABLED = false;

export const CHILD_LEARNING_FEATURE_IDS: readonly string[] = ["agent-lab", "rescue-game"];

export const isNotChildLearningFeature = (id: string): boolean => !CHILD_LEARNING_FEATURE_IDS.includes(id);

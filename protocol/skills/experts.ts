/** Folders of skills that make somebody else of an agent: a teacher, a companion for children. */
export const EXPERT_GROUPS = ["experts", "kids"] as const;

/** An agent has those only once somebody has called the expert. */
export const isExpertSkill = (skillKey: string): boolean =>
  EXPERT_GROUPS.some((group) => skillKey.startsWith(`platform:${group}/`));

const USE =
  /(?<=^|[。.!?]\s*)(?:用户|user|when)(?:(?![。.!?]).)*?(?:时(?:使用|激活|调用)|when (?:to )?(?:use|activate))/i;

export interface SkillUse {
  /** What the skill does. */
  capability: string;
  /** When an agent takes the skill. */
  trigger: string | null;
}

/** Parts a description into what the skill does and when an agent takes it: authors write both into one. */
export function splitSkillDescription(text: string | undefined): SkillUse {
  const whole = (text ?? "").replace(/\s+/g, " ").trim();
  const at = whole.search(USE);
  const capability = at > 0 ? whole.slice(0, at).replace(/[。.!\s]+$/, "") : "";
  return capability ? { capability, trigger: whole.slice(at).trim() } : { capability: whole, trigger: null };
}

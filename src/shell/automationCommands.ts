export const AUTOMATION_PRESETS = ["manual", "hourly", "daily", "weekdays", "weekly"] as const;

/** What somebody types into the search of the window to have something done again and again. */
export interface AutomationDraft {
  /** The automation's name; may be empty. */
  name: string;
  preset: (typeof AUTOMATION_PRESETS)[number];
  /** The time of day as it was typed: "09:00". */
  atTime: string;
}

export interface AutomationCommands {
  /** Opens the form with it; nothing runs before the person has confirmed it. */
  create(draft: AutomationDraft): void;
  list(): void;
  /** Shows an automation with its runs. */
  open(trackerId: string): void;
}

let commands: AutomationCommands | undefined;

/** Lets the search take `tracker new "Report" --schedule daily` and `tracker list`. */
export function registerAutomationCommands(registered: AutomationCommands): void {
  commands = registered;
}

export const automationCommands = (): AutomationCommands | undefined => commands;

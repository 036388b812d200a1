/** What runs in a terminal: the person's shell, or a command of an agent. */
export interface Program {
  /** Pauses the output until `resume`. */
  pause(): void;
  resume(): void;
  /** Types into the program; missing where nobody can. */
  write?(data: string): void;
  resize(cols: number, rows: number): void;
  /** Ends the program and what it runs in the foreground. */
  end(): Promise<void>;
  /** What only a look at the system tells. */
  look(): Promise<{ isBusy: boolean; cwd?: string }>;
}

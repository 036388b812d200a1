/** What runs in a terminal: the person's shell, or a command of an agent. */
export interface Program {
  /** No more output until `resume`. */
  pause(): void;
  resume(): void;
  /** Missing where nobody can type. */
  write?(data: string): void;
  resize(cols: number, rows: number): void;
  /** Ends it and what it runs in the foreground. */
  end(): Promise<void>;
  /** What only a look at the system tells. */
  look(): Promise<{ isBusy: boolean; cwd?: string }>;
}

/** What lower rooms ask of the window's frame, which fills it in at start. */
export interface WorkbenchPort {
  /** Brings the tabs of this scope into sight, when the person looks at its conversation. */
  revealTabScope(scopeKey: string): void;
}

const port: WorkbenchPort = { revealTabScope: () => undefined };

export const workbench = (): WorkbenchPort => port;

export function fillWorkbenchPort(owned: WorkbenchPort): void {
  Object.assign(port, owned);
}

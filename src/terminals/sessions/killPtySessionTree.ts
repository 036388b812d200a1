import { norvane } from "#src/bridge/host.ts";

/** Ends the session's shell and those that were opened below it. Never fails: false says that nothing was ended. */
export async function killPtySessionTree(sessionId: string): Promise<boolean> {
  const { kill, list } = norvane()?.pty ?? {};
  if (!kill) return false;
  const listed = await list?.().catch(() => undefined);
  const children = listed?.sessions.filter((id) => id.startsWith(`${sessionId}-`)) ?? [];
  const ended = await Promise.allSettled([sessionId, ...children].map((id) => kill(id)));
  return ended.some((outcome) => outcome.status === "fulfilled" && outcome.value.success);
}

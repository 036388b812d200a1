/**
 * Which other windows of this installation are open: closing one of several leaves the device online. Windows
 * greet each other when they open and say goodbye when they close. Of a window that went without it, the browser
 * gives back the lock that it held.
 */

type Greeting = { kind: "here" | "gone"; windowId: string };

const windowId = crypto.randomUUID();
const others = new Set<string>();
let channel: BroadcastChannel | undefined;

export function greetOtherWindows(): void {
  if (channel) return;
  channel = new BroadcastChannel("norvane:device-windows");
  channel.addEventListener("message", ({ data }: MessageEvent<Greeting>) => {
    if (data.kind === "gone") return void others.delete(data.windowId);
    if (others.has(data.windowId)) return;
    others.add(data.windowId);
    void navigator.locks?.request(lockOf(data.windowId), () => void others.delete(data.windowId));
    say("here");
  });
  // the others wait for this lock as soon as they know of us
  void navigator.locks?.request(lockOf(windowId), () => new Promise<never>(() => {}));
  say("here");
}

export const isLastWindow = (): boolean => others.size === 0;

/** Says goodbye to the other windows; true when nobody else is left. */
export function leaveOtherWindows(): boolean {
  say("gone");
  return isLastWindow();
}

const lockOf = (id: string) => `norvane:device-window:${id}`;

function say(kind: Greeting["kind"]): void {
  // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel reaches this origin alone
  channel?.postMessage({ kind, windowId } satisfies Greeting);
}

/** Event ids are stream positions of two numbers: "1767225600000-12". An unreadable one lies before all others. */
export function compareEventIds(a: string, b: string): number {
  const [aTime, aCount] = parts(a);
  const [bTime, bCount] = parts(b);
  return aTime - bTime || aCount - bCount;
}

export function laterEventId(a: string | undefined, b: string): string {
  return a !== undefined && compareEventIds(a, b) > 0 ? a : b;
}

function parts(id: string): [number, number] {
  const hyphen = id.indexOf("-");
  const time = Number(id.slice(0, hyphen));
  const count = Number(id.slice(hyphen + 1));
  return hyphen > 0 && Number.isFinite(time) && Number.isFinite(count) ? [time, count] : [0, 0];
}

/** Remembers the last ids given to it, the oldest making room for the newest. */
export class RecentIds {
  private readonly ring: string[] = [];
  private readonly known = new Set<string>();
  private readonly limit: number;
  private head = 0;

  constructor(limit: number) {
    this.limit = limit;
  }

  has(id: string): boolean {
    return this.known.has(id);
  }

  add(id: string): void {
    if (this.known.has(id)) return;
    const oldest = this.ring[this.head];
    if (oldest !== undefined) this.known.delete(oldest);
    this.ring[this.head] = id;
    this.known.add(id);
    this.head = (this.head + 1) % this.limit;
  }
}

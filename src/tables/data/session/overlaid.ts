import { keyedQueue, singleFlight } from "#src/services/flow.ts";
import { createLogger } from "#src/services/log.ts";

/** A list of the server with changes on top that it hasn't answered yet. */
export interface Overlaid<Value> {
  /** The value as the server has it. */
  stored(): Value;
  /** The value with the changes on top. */
  read(): Value;
  /** Shows what this computer has kept, until the server has been asked. */
  show(kept: Value): void;
  /** Asks the server anew. */
  load(): Promise<void>;
  /** Shows a change until the request has settled, and puts the answer among what the server has. */
  change<Answer>(change: OverlaidChange<Value, Answer>): Promise<Answer>;
}

interface OverlaidChange<Value, Answer> {
  show?(value: Value): Value;
  request(): Promise<Answer>;
  merge(value: Value, answer: Answer): Value;
  /** Changes under the same name are sent one after the other. */
  turn?: string;
}

const log = createLogger("TableSession");

export function overlaid<Value>(
  initial: Value,
  ask: () => Promise<Value>,
  onChange: () => void,
): Overlaid<Value> {
  let stored = initial;
  let changes: ((value: Value) => Value)[] = [];
  let shown: Value | undefined = initial;
  /** How often the server has answered: of two answers on their way at once, nobody can tell which is the newer. */
  let answers = 0;
  const readings = singleFlight<void>();
  const inTurn = keyedQueue();

  const changed = () => {
    shown = undefined;
    onChange();
  };
  function take(value: Value): void {
    answers++;
    stored = value;
  }

  async function askUntilNewest(): Promise<void> {
    let begun: number;
    let value: Value;
    do {
      begun = answers;
      value = await ask();
    } while (begun !== answers);
    take(value);
    changed();
  }
  return {
    stored: () => stored,
    read: () => (shown ??= changes.reduce((value, change) => change(value), stored)),
    show(kept) {
      stored = kept;
      changed();
    },
    load: () => readings.runAnew("", askUntilNewest),
    async change({ show = (value) => value, request, merge, turn }) {
      const send = async () => {
        const begun = answers;
        const answer = await request();
        const isOvertaken = begun !== answers;
        take(merge(stored, answer));
        // a reading under way begins anew by itself
        if (isOvertaken)
          void readings
            .run("", askUntilNewest)
            .catch((error: unknown) => log.warn("a table can't be read:", error));
        return answer;
      };
      changes = [...changes, show];
      changed();
      try {
        return await (turn === undefined ? send() : inTurn(turn, send));
      } finally {
        changes = changes.filter((change) => change !== show);
        changed();
      }
    },
  };
}

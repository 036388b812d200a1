/** A list of the server with changes on top that it hasn't answered yet. */
export interface Overlaid<Value> {
  /** The value as the server has it. */
  stored(): Value;
  /** The value with the changes on top. */
  read(): Value;
  store(value: Value): void;
  /** Shows a change until the request has settled. `merge` puts the answer among what the server has. */
  change<Answer>(
    show: (value: Value) => Value,
    request: () => Promise<Answer>,
    merge: (value: Value, answer: Answer) => Value,
  ): Promise<Answer>;
}

export function overlaid<Value>(initial: Value, onChange: () => void): Overlaid<Value> {
  let stored = initial;
  let changes: ((value: Value) => Value)[] = [];
  let shown: Value | undefined = initial;
  const changed = () => {
    shown = undefined;
    onChange();
  };
  return {
    stored: () => stored,
    read: () => (shown ??= changes.reduce((value, change) => change(value), stored)),
    store(value) {
      stored = value;
      changed();
    },
    async change(show, request, merge) {
      changes = [...changes, show];
      changed();
      try {
        const answer = await request();
        stored = merge(stored, answer);
        return answer;
      } finally {
        changes = changes.filter((change) => change !== show);
        changed();
      }
    },
  };
}

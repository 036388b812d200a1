/**
 * A large JSON text that a server sent. To read it takes longer than anybody should wait for the host, so it stays
 * as it is until it is written for a page.
 */
export class UnreadJson {
  readonly bytes: Uint8Array;

  constructor(bytes: Uint8Array) {
    this.bytes = bytes;
  }

  toJSON(): unknown {
    return parseJson(new TextDecoder().decode(this.bytes));
  }
}

/** A broken text stays readable for whoever looks for the reason. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

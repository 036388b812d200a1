import { ySyncPluginKey } from "@tiptap/y-tiptap";
import { Doc, type Transaction } from "yjs";

/** The document that one window's editor changes. */
export class OwnDocument extends Doc {
  private readonly finish: (transaction: Transaction) => void;

  /** `finish` goes on with each edit of the person's, before anybody hears of it. */
  constructor(finish: (transaction: Transaction) => void) {
    // others may write a line anew without knowing what was deleted in it here
    super({ gc: false });
    this.finish = finish;
  }

  override transact<Result>(change: (transaction: Transaction) => Result, origin: unknown = null): Result {
    const isWhole = this._transaction === null && origin === ySyncPluginKey;
    return super.transact((transaction) => {
      const result = change(transaction);
      if (isWhole) this.finish(transaction);
      return result;
    }, origin);
  }
}

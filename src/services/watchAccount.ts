/** An answer that comes after its account has ended belongs to nobody here. */

let era = 0;

/** `const isSameAccount = watchAccount()` before a request, `if (!isSameAccount()) return` after each wait. */
export function watchAccount(): () => boolean {
  const mine = era;
  return () => mine === era;
}

/** Ends all that watches the account; for the sign-out alone. */
export function endAccountWatches(): void {
  era++;
}

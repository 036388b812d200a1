/** Once a window. */
export function start(): void {}

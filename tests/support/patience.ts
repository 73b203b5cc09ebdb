/** Only a step that fails waits this long, also on a slow machine that has much else to do. */
export const PATIENCE_MS = 30_000

/**
 * Who waits for an answer of a model. Refusals are thrown before the first event. From
 * then on nothing is: a failure is an event too.
 */
export type Listener<Event extends { type: string }> = {
  /** Else events go nowhere, and nobody is there to be asked. */
  streamed: boolean
  /** The window closed the answer, or Brindlewick quits. */
  gone: AbortSignal
  /** The first event opens the stream. */
  send(event: Event): void
}

/** Who wants to hear of which event. */
export class Listeners<Event extends string> {
  readonly #listeners = new Map<Event, Set<() => void>>()

  /** The answer stops exactly this listener. */
  on(event: Event, listener: () => void): () => void {
    const own = () => listener()
    const others = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, others.add(own))
    return () => others.delete(own)
  }

  emit(event: Event) {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) listener()
  }
}

export interface SseEvent {
  name: string
  data: string
}

/** Reads a server-sent event stream piece by piece, wherever the pieces are cut. */
export class SseParser {
  private buffer = ''
  private eventName = ''
  private dataLines: string[] = []
  /** The text so far ended with CR: an LF at the next piece's start belongs to the same break. */
  private pendingCr = false

  push(piece: string): SseEvent[] {
    if (piece === '') return []
    this.buffer += this.pendingCr && piece.startsWith('\n') ? piece.slice(1) : piece
    this.pendingCr = piece.endsWith('\r')

    const lines = this.buffer.split(/\r\n|\n|\r/)
    this.buffer = lines.pop() ?? ''
    const events: SseEvent[] = []
    for (const line of lines) this.line(line, events)
    return events
  }

  /** Ends the stream; an event that it left open counts too. */
  flush(): SseEvent[] {
    const events: SseEvent[] = []
    if (this.buffer !== '') this.line(this.buffer, events)
    this.buffer = ''
    this.line('', events)
    return events
  }

  private line(line: string, events: SseEvent[]) {
    if (line === '') {
      if (this.dataLines.length > 0) {
        events.push({ name: this.eventName || 'message', data: this.dataLines.join('\n') })
      }
      this.eventName = ''
      this.dataLines = []
      return
    }
    const colon = line.indexOf(':')
    if (colon === 0) return // a comment
    const field = colon < 0 ? line : line.slice(0, colon)
    const value = colon < 0 ? '' : line.slice(colon + 1).replace(/^ /, '')
    if (field === 'event') this.eventName = value
    if (field === 'data') this.dataLines.push(value)
  }
}

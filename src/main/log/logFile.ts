/** A log of lines that are redacted, written in batches and kept in at most two files. */

import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { cutText } from '../../shared/cutText.ts'
import { type RedactionInput, redactText } from './redaction.ts'

export type LogLevel = 'info' | 'warn' | 'error'

export interface LogFileText {
  name: string
  text: string
}

export interface DiagnosticsLog {
  /** Queues one line. Never fails and never waits for the disk. */
  write(level: LogLevel, source: string, message: unknown): void
  /** Writes every queued line now. */
  flush(): void
  /** The files that exist, the previous one first. */
  files(): LogFileText[]
}

export interface DiagnosticsLogOptions {
  dir: string
  redaction?: (() => RedactionInput | undefined) | undefined
  maxBytes?: number
  maxLines?: number
  /** 0: lines are written only by `flush` and `files`. */
  flushDelayMs?: number
  now?: () => Date
}

const LOG_FILE = 'brindlewick.log'
const PREVIOUS_LOG_FILE = 'brindlewick.1.log'
const LOG_MAX_BYTES = 1024 * 1024
const LOG_MAX_LINES = 2500
const FLUSH_DELAY_MS = 1000
const MESSAGE_MAX_CHARS = 4000
const PENDING_MAX_LINES = 500
const REDACTION_REFRESH_MS = 60_000

export function createDiagnosticsLog(options: DiagnosticsLogOptions): DiagnosticsLog {
  const {
    dir,
    maxBytes = LOG_MAX_BYTES,
    maxLines = LOG_MAX_LINES,
    flushDelayMs = FLUSH_DELAY_MS,
    now = () => new Date(),
  } = options
  const currentFile = join(dir, LOG_FILE)
  const currentRedaction = cachedRedaction(options.redaction)

  let pending: string[] = []
  let dropped = 0
  let timer: NodeJS.Timeout | null = null
  /** Of the current file; null until it has been read. */
  let written: { bytes: number; lines: number } | null = null

  function write(level: LogLevel, source: string, message: unknown) {
    try {
      pending.push(logLine(now(), level, source, redactText(String(message), currentRedaction())))
      if (pending.length > PENDING_MAX_LINES) {
        dropped += pending.length - PENDING_MAX_LINES
        pending = pending.slice(-PENDING_MAX_LINES)
      }
      if (flushDelayMs > 0) timer ??= setTimeout(flush, flushDelayMs).unref()
    } catch {
      // Whoever logs something must not fail because of it.
    }
  }

  function flush() {
    if (timer) clearTimeout(timer)
    timer = null
    if (pending.length === 0 && dropped === 0) return
    const lines = pending
    if (dropped > 0) {
      lines.unshift(logLine(now(), 'warn', 'log', `${dropped} earlier lines were left out`))
    }
    pending = []
    dropped = 0
    try {
      append(boundedChunk(lines, maxBytes, maxLines))
    } catch {
      // The next flush looks at the file again. These lines are lost.
      written = null
    }
  }

  function append(chunk: string) {
    const bytes = Buffer.byteLength(chunk)
    const lines = countLines(chunk)
    mkdirSync(dir, { recursive: true })
    written ??= measure(currentFile)
    const full = written.bytes + bytes > maxBytes || written.lines + lines > maxLines
    if (written.bytes > 0 && full) {
      rotate()
      written = { bytes: 0, lines: 0 }
    }
    appendFileSync(currentFile, chunk)
    written.bytes += bytes
    written.lines += lines
  }

  function rotate() {
    try {
      renameSync(currentFile, join(dir, PREVIOUS_LOG_FILE))
    } catch {
      // The limits hold even where the file can't be renamed.
      writeFileSync(currentFile, '')
    }
  }

  function files() {
    flush()
    return [PREVIOUS_LOG_FILE, LOG_FILE].flatMap((name) => {
      try {
        return [{ name, text: readFileSync(join(dir, name), 'utf8') }]
      } catch {
        return []
      }
    })
  }

  return { write, flush, files }
}

/** Reads the input anew once a minute: it asks the database for keys and names. */
function cachedRedaction(read: DiagnosticsLogOptions['redaction']): () => RedactionInput {
  let input: RedactionInput = {}
  let readAt = Number.NEGATIVE_INFINITY
  return () => {
    // Not by the clock of the computer: one that is set back would keep new keys unknown.
    const now = performance.now()
    if (read && now - readAt >= REDACTION_REFRESH_MS) {
      // Set first, since reading may itself write a line.
      readAt = now
      try {
        input = read() ?? {}
      } catch {
        // What was known before still gets removed.
      }
    }
    return input
  }
}

function logLine(time: Date, level: LogLevel, source: string, text: string): string {
  const tag = level === 'info' ? 'INFO ' : level === 'warn' ? 'WARN ' : 'ERROR'
  const cut = text.length > MESSAGE_MAX_CHARS ? `${cutText(text, MESSAGE_MAX_CHARS)} [cut]` : text
  return `${time.toISOString()} ${tag} ${source.padEnd(5)} ${cut.replace(/\r?\n/g, '\n    ')}`
}

/** The lines as one text within both limits; what is too much goes from the start. */
function boundedChunk(lines: string[], maxBytes: number, maxLines: number): string {
  const whole = `${lines.join('\n')}\n`
  const chunk = Buffer.byteLength(whole) > maxBytes ? whole.slice(-Math.floor(maxBytes / 2)) : whole
  const excess = countLines(chunk) - maxLines
  return excess > 0 ? chunk.split('\n').slice(excess).join('\n') : chunk
}

function measure(file: string): { bytes: number; lines: number } {
  if (!existsSync(file)) return { bytes: 0, lines: 0 }
  const text = readFileSync(file, 'utf8')
  return { bytes: Buffer.byteLength(text), lines: countLines(text) }
}

function countLines(text: string): number {
  return text.split('\n').length - 1
}

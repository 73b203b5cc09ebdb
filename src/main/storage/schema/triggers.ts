import type { DatabaseSync } from 'node:sqlite'

export type Trigger = {
  name: string
  /** What sets it off, after the row has changed: `INSERT ON blocks`. */
  after: string
  when?: string
  run: readonly string[]
}

/** Creates a trigger afresh, whatever an older version left under its name. */
export function replaceTrigger(db: DatabaseSync, { name, after, when, run }: Trigger) {
  const condition = when ? `\nWHEN ${when}` : ''
  const body = run.map((statement) => `  ${statement};\n`).join('')
  db.exec(`DROP TRIGGER IF EXISTS ${name};
CREATE TRIGGER ${name} AFTER ${after}${condition}\nBEGIN\n${body}END`)
}

/** Whether an update changed one of the columns, where a null equals a null. */
export function changesAny(columns: Iterable<string>): string {
  return `(${Array.from(columns, (column) => `NEW.${column} IS NOT OLD.${column}`).join(' OR ')})`
}

/** For lists of names that read best as lines of words. */
export function words(text: string): string[] {
  return text.split(/\s+/)
}

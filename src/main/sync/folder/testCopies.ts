import { cpSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'

/**
 * For tests, what a cloud program does once a computer is online again that worked on a copy of a shared folder.
 * Of a file that has grown, the longer one is the newer.
 */
export function bringTogether(from: string, to: string) {
  for (const name of readdirSync(from, { recursive: true, encoding: 'utf8' })) {
    const [source, target] = [join(from, name), join(to, name)]
    const known = statSync(target, { throwIfNoEntry: false })?.size ?? -1
    if (statSync(source).isFile() && statSync(source).size > known) cpSync(source, target)
  }
}

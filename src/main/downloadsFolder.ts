import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Names a folder that takes every download without asking; also heeded once installed. */
export const TEST_DOWNLOADS_DIR_ENV = 'BRINDLEWICK_TEST_DOWNLOADS_DIR'

/** The file in the person's own folder for downloads, or its name alone where there is none. */
export function inDownloads(fileName: string): string {
  const folder = join(homedir(), 'Downloads')
  return existsSync(folder) ? join(folder, fileName) : fileName
}

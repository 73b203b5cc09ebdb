/*
 * Builds the interface with Vite into a temporary folder, reads the result with `readPages` and
 * deletes the folder again, even when the build fails.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { type Pages, readPages } from '../../src/platform/window/pages.ts'

const UI = fileURLToPath(new URL('../../src/ui', import.meta.url))

/** Builds another start page than the application's own, such as `shell/testing/page.html`. */
export async function buildPage(file: string): Promise<Pages> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-page-'))
  try {
    await build({
      configFile: join(UI, '../../vite.config.ts'),
      root: UI,
      logLevel: 'error',
      build: { outDir: folder, rolldownOptions: { input: join(UI, file) } },
    })
    const pages = readPages(folder)
    // The later entry wins in a Map, so "/" leads to the chosen file, which also keeps its own
    // path.
    return new Map([...pages, ['/', pages.get(`/${file}`)!]])
  } finally {
    rmSync(folder, { recursive: true })
  }
}

/** What tests run in place of the sources, since it starts sooner. */

import { mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import {
  buildFolder,
  buildWhenChanged,
  dist,
  INTERFACE_SOURCES,
  vite,
} from '../../scripts/build.js'
import { type Pages, readPages } from '../../src/platform/window/pages.ts'

const BACK_END_CONFIG = 'tests/support/vite.backEnd.config.ts'
const BACK_END_SOURCES = [
  'src/main',
  'src/platform',
  'src/shared',
  'src/bridge',
  'package-lock.json',
  BACK_END_CONFIG,
]

let backEnd: Promise<string> | undefined

/** The back end as one file, built when the first test of a process needs it: to find and load its modules takes half of its start. */
export function buildBackEnd(): Promise<string> {
  backEnd ??= build()
  return backEnd
}

function build(): Promise<string> {
  // Always in one place, so that Node keeps one compiled form of it.
  const folder = join(dist, 'backEnd')
  const program = join(folder, 'main.js')
  return buildWhenChanged(
    'backEnd',
    BACK_END_SOURCES,
    () => program,
    async () => {
      const parts = `${folder}.new`
      await vite(parts, ['--config', BACK_END_CONFIG])
      mkdirSync(folder, { recursive: true })
      // In one go: another test may be starting the former one just now.
      renameSync(join(parts, 'main.js'), program)
    },
  )
}

const TEST_PAGES_CONFIG = 'tests/support/vite.testPages.config.ts'
const pagesByStart = new Map<string, Promise<Pages>>()

/** The interface with one of its test pages in place of the application's start page. */
export function buildPage(start: string): Promise<Pages> {
  return pagesByStart.getOrInsertComputed(start, async () => {
    const sources = [...INTERFACE_SOURCES, TEST_PAGES_CONFIG]
    const build = (folder: string) => vite(folder, ['--config', TEST_PAGES_CONFIG])
    const pages = readPages(await buildFolder('testPages', sources, build))
    return new Map([...pages, ['/', pages.get(`/${start}`)!]])
  })
}

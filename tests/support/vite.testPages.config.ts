/*
 * Builds the interface's test pages: the interface's own configuration is merged with one that
 * sets the UI sources as root and these pages as entry points.
 */
import { join } from 'node:path'
import { defineConfig, mergeConfig } from 'vite'
import interfaceConfig from '../../vite.config.ts'

const UI = join(import.meta.dirname, '../../src/ui')
const PAGES = [
  'chat/webTabs/testing/site.html',
  'editors/testing/page.html',
  'foundation/controls/testing/page.html',
  'shell/testing/page.html',
]

/** The interface with other start pages than the application's own. */
export default mergeConfig(
  interfaceConfig,
  defineConfig({
    root: UI,
    build: { rolldownOptions: { input: PAGES.map((page) => join(UI, page)) } },
  }),
)

import { readFileSync } from 'node:fs'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { guidesPlugin } from './scripts/guides/guidesPlugin.ts'

const { version } = JSON.parse(readFileSync('package.json', 'utf8'))

export default defineConfig({
  root: 'src/ui',
  plugins: [react(), tailwindcss(), guidesPlugin('content/guides', version)],
  build: {
    target: 'chrome130',
    // The page's content policy takes scripts, styles and fonts from files only.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 4000,
  },
})

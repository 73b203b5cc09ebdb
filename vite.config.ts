import { existsSync, readdirSync } from 'node:fs'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const GUIDES = 'content/guides'

export default defineConfig({
  root: 'src/ui',
  define: { WRITTEN_GUIDES: JSON.stringify(writtenGuides()) },
  plugins: [react(), tailwindcss()],
  build: {
    outDir: '../../dist/ui',
    emptyOutDir: true,
    target: 'chrome130',
    // The page's content policy takes scripts, styles and fonts from files only.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 4000,
  },
})

/** Links to the others show nothing. */
function writtenGuides(): string[] {
  if (!existsSync(GUIDES)) return []
  return readdirSync(GUIDES).flatMap((file) => (file.endsWith('.md') ? file.slice(0, -3) : []))
}

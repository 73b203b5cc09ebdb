import { readFileSync } from 'node:fs'
import { defineConfig } from 'vite'

const { version } = JSON.parse(readFileSync(new URL('package.json', import.meta.url), 'utf8'))

/** The program for AI apps as one file, which runs on the Node of any of them. */
export default defineConfig({
  define: { BRINDLEWICK_VERSION: JSON.stringify(version) },
  build: {
    ssr: 'src/mcp/server.ts',
    target: 'node18',
    rollupOptions: { output: { entryFileNames: 'server.js', codeSplitting: false } },
  },
  ssr: { noExternal: true },
})

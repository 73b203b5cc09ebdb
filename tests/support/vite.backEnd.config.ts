import { dirname } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { defineConfig, type Plugin } from 'vite'

/** The back end as one file, which reads like its sources: a map of them would slow down each start. */
export default defineConfig({
  root: fileURLToPath(new URL('../..', import.meta.url)),
  plugins: [placesOfSources()],
  // The other form looks for the line where it is used, and so counts those of the whole file at each start.
  resolve: { alias: { depd: 'depd/lib/browser/index.js' } },
  ssr: { noExternal: true, external: ['@napi-rs/keyring'] },
  build: {
    ssr: 'src/main/main.ts',
    target: 'esnext',
    rolldownOptions: { output: { codeSplitting: false } },
  },
})

/** Every module finds the files and threads beside it as if it ran from its own place. */
function placesOfSources(): Plugin {
  return {
    name: 'places-of-sources',
    enforce: 'pre',
    transform: {
      filter: { id: /^[^\0]/, code: /import\.meta\.(url|dirname)/ },
      handler: (code, id) =>
        code
          .replaceAll('import.meta.url', JSON.stringify(pathToFileURL(id).href))
          .replaceAll('import.meta.dirname', JSON.stringify(dirname(id))),
    },
  }
}

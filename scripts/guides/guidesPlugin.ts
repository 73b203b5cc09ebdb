/** Puts the guides into the built interface: for its viewer, the search, and AI models. */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Plugin } from 'vite'
import { WHATS_NEW_SLUG } from '../../src/shared/help/sections.ts'
import { helpBundle } from './helpBundle.ts'
import { readGuides } from './readGuides.ts'
import { searchEntries } from './searchEntries.ts'

export function guidesPlugin(folder: string, version: string): Plugin {
  const guides = readGuides(folder)
  return {
    name: 'guides',
    // Links to guides that aren't written show nothing, without loading any.
    config: () => ({
      define: { WRITTEN_GUIDES: JSON.stringify(guides.map(({ slug }) => slug)) },
    }),
    generateBundle() {
      const emit = (fileName: string, source: string | Uint8Array) =>
        this.emitFile({ type: 'asset', fileName, source })
      emit('help/search.json', JSON.stringify(guides.flatMap(searchEntries)))
      emit('help/guides.json', JSON.stringify(helpBundle(guides, version)))

      const shots = join(folder, 'shots')
      const images = (existsSync(shots) ? readdirSync(shots) : []).map((name) => {
        const bytes = readFileSync(join(shots, name))
        emit(`help/images/docs/${name}`, bytes)
        return [`docs/${name}`, sha256(bytes)]
      })
      const whatsNew = guides.find(({ slug }) => slug === WHATS_NEW_SLUG)
      // For whoever publishes the guides: it tells which ones changed.
      const manifest = {
        version,
        guides: Object.fromEntries(guides.map(({ slug, source }) => [slug, sha256(source)])),
        images: Object.fromEntries(images),
        releases: whatsNew ? { [version]: sha256(whatsNew.source) } : {},
      }
      emit('help-manifest.json', JSON.stringify(manifest, null, 2))
    },
  }
}

function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex')
}

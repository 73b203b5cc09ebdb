/**
 * The files of a built interface, held in memory: a running application keeps its own while the
 * next build takes their place on the disk.
 */

import { readdirSync, readFileSync } from 'node:fs'
import { extname, join, relative, sep } from 'node:path'

/** By the path that a page asks for, such as `/assets/index.js`. */
export type Pages = ReadonlyMap<string, PageFile>

interface PageFile {
  type: string
  content: Buffer
}

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
}

export function readPages(folder: string): Pages {
  const pages = new Map<string, PageFile>()
  for (const file of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!file.isFile()) continue
    const place = join(file.parentPath, file.name)
    const path = relative(folder, place).replaceAll(sep, '/')
    const type = TYPES[extname(path)] ?? 'application/octet-stream'
    pages.set(path === 'index.html' ? '/' : `/${path}`, { type, content: readFileSync(place) })
  }
  return pages
}

/** The folder of the latest build, which `scripts/build.js` makes. */
export function latestBuild(appFolder: string): string {
  const builds = join(appFolder, 'dist')
  return join(builds, readFileSync(join(builds, 'ui.built'), 'utf8'))
}

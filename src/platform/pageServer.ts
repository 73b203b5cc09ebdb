/** Serves the built interface to our own window, on this computer only. It holds nothing secret. */

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import express from 'express'

export interface PageServer {
  readonly port: number
  /** Without a slash at its end. */
  readonly address: string
  close(): void
}

/** The empty page that a new window shows first, in the colours of the interface. */
export const START_PAGE = '/start.html'

const ICON_FILE = '/app-icon.svg'
const LIGHT = '#f5f7f6'
const DARK = '#101312'

/** Serves the pages of a folder, on the given port or, for 0, on a free one. */
export async function servePages(folder: string, port = 0): Promise<PageServer> {
  const app = express()
  app.disable('x-powered-by')
  app.use((_request, response, next) => {
    // An isolated app has this rule of its own; an ordinary window gets it here.
    response.set('Content-Security-Policy', "require-trusted-types-for 'script'")
    response.set('Cache-Control', 'no-cache')
    next()
  })
  app.get('/.well-known/manifest.webmanifest', (_request, response) => {
    response.type('application/manifest+json').send(JSON.stringify(MANIFEST))
  })
  app.get([ICON_FILE, '/favicon.ico'], (_request, response) => {
    response.type('svg').send(ICON)
  })
  app.get(START_PAGE, (_request, response) => {
    response.type('html').send(EMPTY_PAGE)
  })
  app.use(express.static(folder))

  const server = createServer(app)
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const { port: actualPort } = server.address() as AddressInfo
  return {
    port: actualPort,
    address: `http://127.0.0.1:${actualPort}`,
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

const MANIFEST = {
  name: 'Brindlewick',
  short_name: 'Brindlewick',
  version: '1.0.0',
  id: '/',
  start_url: START_PAGE,
  scope: '/',
  display: 'standalone',
  background_color: LIGHT,
  theme_color: LIGHT,
  icons: [{ src: ICON_FILE, sizes: '256x256', type: 'image/svg+xml', purpose: 'any' }],
  permissions_policy: {
    'cross-origin-isolated': ['self'],
    'controlled-frame': ['self'],
    'clipboard-write': ['self'],
  },
}

const EMPTY_PAGE = `<!doctype html>
<meta charset="utf-8">
<title>Brindlewick</title>
<meta name="theme-color" content="${LIGHT}" media="(prefers-color-scheme: light)">
<meta name="theme-color" content="${DARK}" media="(prefers-color-scheme: dark)">
<style>
  html { background: ${LIGHT} }
  @media (prefers-color-scheme: dark) { html { background: ${DARK} } }
</style>
`

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256" viewBox="0 0 40 40">
  <rect width="40" height="40" rx="9.2" fill="#16211c"/>
  <g transform="translate(8 8)" fill="#f5f7f6">
    <path d="M3 7h5v15H3z"/><path d="M9 11h6.5a5.5 5.5 0 0 1 0 11H9z"/>
    <path fill="#f0a354" d="M3 6V3.5A2.5 2.5 0 0 1 5.5 1H8v2.5A2.5 2.5 0 0 1 5.5 6z"/>
  </g>
</svg>
`

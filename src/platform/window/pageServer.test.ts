import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { servePages } from './pageServer.ts'
import { readPages } from './pages.ts'
import type { Theme } from './pageTheme.ts'

test('the pages stay those of their build, whatever becomes of its folder', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'))
  mkdirSync(join(folder, 'assets'))
  writeFileSync(join(folder, 'index.html'), 'the page')
  writeFileSync(join(folder, 'assets', 'late.js'), 'loaded later')
  const { address, close } = await servePages(readPages(folder), 0)
  t.after(close)
  rmSync(folder, { recursive: true })

  const read = async (path: string) => {
    const answer = await fetch(address + path)
    return [answer.status, answer.headers.get('content-type'), await answer.text()]
  }
  assert.deepEqual(await read('/'), [200, 'text/html; charset=utf-8', 'the page'])
  const script = [200, 'text/javascript; charset=utf-8', 'loaded later']
  assert.deepEqual(await read('/assets/late.js'), script)
  assert.equal((await read('/assets/other.js'))[0], 404)
})

test('a page begins in the theme that is chosen when it is loaded', async (t) => {
  const folder = fileURLToPath(new URL('../../ui', import.meta.url))
  const server = await servePages(readPages(folder), 0)
  t.after(server.close)
  for (const path of ['/start.html', '/']) {
    const looks = async (theme: Theme) => {
      server.theme = () => theme
      const html = await (await fetch(server.address + path)).text()
      const color = /<meta name="theme-color" content="(.+?)"/.exec(html)?.[1]
      return [html.includes('<html class="dark"'), color, html.includes('system-theme.js')]
    }
    assert.deepEqual(await looks('light'), [false, '#f5f7f6', false])
    assert.deepEqual(await looks('dark'), [true, '#101312', false])
    assert.deepEqual(await looks('system'), [false, '#f5f7f6', true])
  }
})

/** A small window that says what went wrong, for when the application's own can't open. */

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { hasScreen } from '../screen.ts'
import { startBrowser } from './browser.ts'
import { findBrowser } from './findBrowser.js'
import type { Session } from './protocol.ts'

interface ErrorBox {
  title: string
  message: string
  detail: string
  /** The first is also the answer to Escape and to closing the window. */
  buttons: readonly string[]
}

/** Answers the index of the chosen button. Where no window can be shown, the terminal gets the text. */
export async function showErrorBox(box: ErrorBox): Promise<number> {
  const env = process.env
  if (!hasScreen(env) || !findBrowser(env)) {
    console.error(`${box.message}\n${box.detail}`)
    return 0
  }
  const profileFolder = mkdtempSync(join(tmpdir(), 'brindlewick-error-'))
  const page = `data:text/html;charset=utf-8,<title>${encodeURIComponent(box.title)}</title>`
  const browser = await startBrowser({
    profileFolder,
    kind: 'plain',
    opens: page,
    windowSize: [460, 230],
    env,
  })
  const { connection, ended } = browser
  try {
    const { targetId } = await connection.findTarget(({ url }) => url.startsWith('data:'))
    const closed = connection.browser.next('Target.targetDestroyed', () => true)
    const answer = ask(await connection.attach(targetId), box)
    return await Promise.race([answer, Promise.race([closed, ended]).then(() => 0)])
  } finally {
    await browser.end()
    rmSync(profileFolder, { recursive: true, force: true })
  }
}

async function ask(session: Session, box: ErrorBox): Promise<number> {
  const chosen = session.next('Runtime.bindingCalled', ({ name }) => name === 'choose')
  await session.send('Runtime.enable')
  await session.send('Runtime.addBinding', { name: 'choose' })
  await session.send('Page.enable')
  const draw = `() => (${drawBox})(${JSON.stringify(box)})`
  // The box's page may still take the place of the empty one that a window begins with.
  await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `document.body ? (${draw})() : addEventListener('DOMContentLoaded', ${draw})`,
    runImmediately: true,
  })
  return Number((await chosen).payload)
}

/** Runs inside the box's page. */
function drawBox({ message, detail, buttons }: ErrorBox) {
  const choose = (index: number) =>
    (window as unknown as { choose(index: string): void }).choose(String(index))
  const styles = new CSSStyleSheet()
  styles.replaceSync(`
    :root { color-scheme: light dark }
    body {
      margin: 0; padding: 20px; height: 100vh; box-sizing: border-box;
      display: flex; flex-direction: column; gap: 12px;
      font: 13px/20px system-ui, sans-serif;
      background: light-dark(#ffffff, #1f2422); color: light-dark(#1a211e, #e5eae7);
    }
    h1 { margin: 0; font-size: 15px; font-weight: 600 }
    p { margin: 0; flex: 1; overflow: auto; white-space: pre-wrap }
    div { display: flex; justify-content: end; gap: 8px }
    button { font: inherit; padding: 7px 14px }
  `)
  document.adoptedStyleSheets = [styles]

  const heading = document.createElement('h1')
  heading.textContent = message
  const text = document.createElement('p')
  text.textContent = detail
  const row = document.createElement('div')
  for (const [index, label] of buttons.entries()) {
    const button = document.createElement('button')
    button.textContent = label
    button.onclick = () => choose(index)
    row.append(button)
  }
  document.body.append(heading, text, row)
  row.querySelector('button')?.focus()
  window.onkeydown = ({ key }) => {
    if (key === 'Escape') choose(0)
  }
}

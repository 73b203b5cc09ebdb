import assert from 'node:assert/strict'
import { test } from 'node:test'
import { defaultWidgetConfig, type WidgetConfig } from '../../src/shared/home/widgets.ts'
import type { Block } from '../../src/shared/items.ts'
import { openApp } from '../support/app.ts'
import { PATIENCE_MS } from '../support/patience.ts'

/** Opens a Home with a graph of these blocks, and a prompt that uses the first two if there are. */
async function openGraph(
  t: Parameters<typeof openApp>[0],
  names: readonly string[],
  config: Partial<WidgetConfig> = {},
) {
  return await openApp(t, {
    // The flat one then shows only once it has come to rest, where it can be clicked.
    page: config.graph3d ? {} : { reducedMotion: 'reduce' },
    async prepare({ request }) {
      const blocks: Block[] = []
      for (const name of names) {
        const input = { name, type: 'Role', content: name, tags: [] }
        blocks.push((await request<Block>('renderer', 'POST', '/blocks', input)).body)
      }
      if (blocks.length > 1) {
        await request('renderer', 'POST', '/prompts', {
          name: 'Letter',
          description: '',
          promptType: 'User Prompt',
          tags: [],
          saveMode: 'dynamic',
          blockRefs: blocks.slice(0, 2).map(({ id }) => ({
            blockId: id,
            includeName: false,
            includeType: false,
          })),
        })
      }
      const graph = {
        id: 'graph',
        type: 'graph',
        gridPos: { row: 0, col: 0 },
        config: { ...defaultWidgetConfig('graph'), ...config },
      }
      const { status } = await request('renderer', 'PATCH', '/settings', { homeWidgets: [graph] })
      assert.equal(status, 200)
    },
  })
}

test('the graph is narrowed by its search, focused by a click, and opens what is double-clicked', async (t) => {
  const { page } = await openGraph(t, ['Tone', 'Role', 'Format'])
  const graph = page.getByRole('group', { name: 'Graph of your library' })
  const node = (name: string) => graph.getByRole('button', { name, exact: true })
  const names = () =>
    graph.getByRole('button').evaluateAll((nodes) => nodes.map((node) => node.ariaLabel))
  await node('Format (Block)').waitFor()
  assert.equal((await names()).length, 4)

  const search = page.getByRole('combobox', { name: 'Search by name' })
  await search.fill('ton')
  await search.press('Enter')
  await node('Format (Block)').waitFor({ state: 'detached' })
  assert.deepEqual(await names(), ['Tone (Block)', 'Letter (Dynamic Prompt)'])
  await search.fill('')
  await node('Format (Block)').waitFor()

  await node('Role (Block)').click()
  await page.getByRole('button', { name: 'Clear focus' }).click()
  await node('Letter (Dynamic Prompt)').dblclick()
  await page.getByRole('heading', { name: 'Letter', level: 2 }).waitFor()
})

test('the graph stands as it was when one comes back', async (t) => {
  const { page } = await openGraph(t, ['Tone', 'Role', 'Format'])
  const fit = page.getByRole('button', { name: 'Fit to card' })
  const places = () =>
    page
      .locator('[data-node]')
      .evaluateAll((dots) => dots.map((dot) => `${dot.getAttribute('cx')} ${dot.ariaLabel}`))
  await page.locator('[data-node]').nth(3).waitFor()
  const before = await places()

  await page.getByRole('button', { name: 'Blocks', exact: true }).click()
  await fit.waitFor({ state: 'detached' })
  // Without a worker, nothing could be laid out anew.
  await page.evaluate(() => {
    Worker.prototype.postMessage = () => {}
  })
  await page.getByRole('button', { name: 'Home', exact: true }).click()
  await page.locator('[data-node]').first().waitFor()
  assert.deepEqual(await places(), before)
})

test('the keyboard goes from node to node, and a dragged node isn’t clicked', async (t) => {
  const { page } = await openGraph(t, ['Tone', 'Role'])
  const node = (name: string) => page.getByRole('button', { name, exact: true })
  const fit = page.getByRole('button', { name: 'Fit to card' })
  const tone = node('Tone (Block)')
  await tone.waitFor()
  assert.ok(await fit.isDisabled())
  await tone.hover()
  await page.mouse.down()
  await page.mouse.move(400, 300, { steps: 4 })
  await page.mouse.up()
  await fit.click()
  assert.equal(await page.getByRole('button', { name: 'Clear focus' }).count(), 0)

  // Wherever the nodes lie, there is one on some side.
  const reached = new Set<string | null | undefined>()
  for (const key of ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown']) {
    await tone.focus()
    await page.keyboard.press(key)
    reached.add(await page.evaluate(() => document.activeElement?.ariaLabel))
  }
  assert.ok(reached.has('Letter (Dynamic Prompt)'), [...reached].join())
  await tone.focus()
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Tone', level: 2 }).waitFor()
})

test('the graph in space draws frames only while something moves, and opens a node', async (t) => {
  const { page } = await openGraph(t, ['Tone'], { graph3d: true })
  const graph = page.getByRole('img', { name: '3D graph of your library' })
  await graph.waitFor()
  await page.evaluate(() => {
    const counted = window as unknown as { frames: number }
    counted.frames = 0
    const { clear } = WebGL2RenderingContext.prototype
    WebGL2RenderingContext.prototype.clear = function (mask) {
      counted.frames++
      clear.call(this, mask)
    }
  })
  const framesIn = (duration: number) =>
    page.evaluate(async (duration) => {
      const counted = window as unknown as { frames: number }
      const before = counted.frames
      await new Promise((done) => setTimeout(done, duration))
      return counted.frames - before
    }, duration)

  await page.getByRole('button', { name: 'Configure Graph widget' }).click()
  const speed = page.getByRole('combobox', { name: 'Speed' })
  await speed.waitFor()
  const drawn = await page.evaluate(() => (window as unknown as { frames: number }).frames)
  await page.waitForFunction(
    (before) => (window as unknown as { frames: number }).frames > before,
    drawn,
  )
  await page.getByRole('switch', { name: 'Animate' }).click()
  await speed.waitFor({ state: 'detached' })
  await page.keyboard.press('Escape')
  const isStill = async () => assert.equal(await framesIn(1000), 0)
  await t.waitFor(isStill, { timeout: PATIENCE_MS })

  // It is the only one, and the camera looks at it.
  await graph.hover()
  assert.equal(await graph.getAttribute('title'), 'Tone (Block)')
  await graph.dblclick()
  await page.getByRole('heading', { name: 'Tone', level: 2 }).waitFor()
})

test('the keyboard goes from node to node in space, too', async (t) => {
  const config = { graph3d: true, graphAnimate: false }
  const { page } = await openGraph(t, ['Tone', 'Role'], config)
  const node = page.getByRole('button', { name: /\((Block|Dynamic Prompt)\)$/ })
  await node.waitFor()
  const reached = () => page.evaluate(() => document.activeElement?.ariaLabel)
  await page.getByRole('button', { name: 'Fit to card' }).focus()
  await page.keyboard.press('Tab')
  assert.equal(await reached(), 'Tone (Block)')

  // Wherever the nodes lie, there is one on some side.
  for (const key of ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown']) {
    if ((await reached()) === 'Tone (Block)') await page.keyboard.press(key)
  }
  assert.match((await reached())!, /^(Role \(Block|Letter \(Dynamic Prompt)\)$/)

  await page.keyboard.press(' ')
  await page.getByRole('button', { name: 'Clear focus' }).waitFor()
  const [name] = (await reached())!.split(' (')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name, level: 2 }).waitFor()
})

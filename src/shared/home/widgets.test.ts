import assert from 'node:assert/strict'
import { test } from 'node:test'
import { findFirstFit, seedStarterHomeWidgets } from './places.ts'
import { clampGridSize, normalizeLegacyHomeWidgets, withConfigDefaults } from './storedWidgets.ts'
import {
  defaultWidgetConfig,
  footprintForType,
  footprintOf,
  type HomeWidget,
  type WidgetType,
  withSizeClampedToGrid,
} from './widgets.ts'

const places = (widgets: HomeWidget[]) =>
  widgets.map(({ id, gridPos }) => `${id} ${gridPos.row},${gridPos.col}`)

for (const [columns, rows, expected] of [
  [7, 1, { columns: 5, rows: 2 }],
  [2.5, '6', { columns: 3, rows: 4 }],
  [undefined, null, { columns: 3, rows: 4 }],
] as const) {
  test(`a stored grid of ${columns} by ${rows} is brought into its bounds`, () => {
    assert.deepEqual(clampGridSize(columns, rows), expected)
  })
}

for (const [what, stored, columns, width, height] of [
  ['wider than the grid', { sankeyWidth: 5, sankeyHeight: 0 }, 3, 3, 1],
  ['no whole number', { sankeyWidth: 2.5 }, 5, 3, 1],
  ['tall, from before it had a size', { sankeyTall: true }, 3, 3, 2],
  ['on a narrow grid', {}, 2, 2, 1],
] as const) {
  test(`a stored flow chart ${what} reads ${width} by ${height}`, () => {
    const config = withConfigDefaults('sankey', stored, { columns, rows: 4 })
    assert.deepEqual([config.sankeyWidth, config.sankeyHeight], [width, height])
    assert.ok(!('sankeyTall' in config))
  })
}

test('fields that came later keep away from older layouts', () => {
  const config = withConfigDefaults('stats', {
    statsSelection: { blockCount: false, variableCount: true },
    graphSpeed: 7,
    graphShow: { chats: false },
  })
  assert.equal(config.statsSelection.blockCount, false)
  assert.equal(config.statsSelection.variableCount, true)
  assert.equal(config.statsSelection.favoriteCount, false)
  assert.ok(!('markdownCount' in config.statsSelection))
  assert.ok(!('markdown' in config.kindFilter))
  assert.ok(!('graph3d' in config))
  assert.equal(config.graphSpeed, 1)
  assert.deepEqual([config.graphShow.chats, config.graphShow.tags], [false, true])
})

test('widgets from before the grid take the free places in their old order', () => {
  const stored = [
    { id: 'a', type: 'recent', order: 2 },
    { id: 'b', type: 'stats', order: 1 },
    { id: 'c', type: 'favorites' },
    { id: 'there', type: 'graph', gridPos: { row: 0, col: 1 } },
  ]
  assert.deepEqual(places(normalizeLegacyHomeWidgets(stored)), [
    'there 0,1',
    'c 0,0',
    'b 1,0',
    'a 2,0',
  ])
})

test('a widget that finds no free place is left out', () => {
  const stored = Array.from({ length: 13 }, (_, order) => ({
    id: `${order}`,
    type: 'recent',
    order,
  }))
  assert.deepEqual(
    normalizeLegacyHomeWidgets(stored.toReversed()).map((widget) => widget.id),
    stored.slice(0, 12).map((widget) => widget.id),
  )
})

test('entries that are no widget are dropped; a place that is none is found anew', () => {
  assert.deepEqual(normalizeLegacyHomeWidgets({ no: 'list' }), [])
  const stored = [null, 'x', { id: 'a', type: 'clock' }, { type: 'recent' }]
  const misplaced = { id: 'b', type: 'recent', gridPos: { row: -1, col: 0 } }
  assert.deepEqual(places(normalizeLegacyHomeWidgets([...stored, misplaced])), ['b 0,0'])
})

test('the starter layout fills the first row', () => {
  const types = (widgets: HomeWidget[]) =>
    widgets.map(({ type, gridPos }) => `${type} ${gridPos.row},${gridPos.col}`)
  assert.deepEqual(types(seedStarterHomeWidgets(false)), ['quickLaunch 0,0', 'recent 0,1'])
  assert.equal(types(seedStarterHomeWidgets(true))[2], 'favorites 0,2')
})

test('footprints and first fits follow the grid', () => {
  const widget = (type: WidgetType, col: number): HomeWidget => ({
    id: type,
    type,
    gridPos: { row: 0, col },
    config: defaultWidgetConfig(type),
  })
  assert.deepEqual(footprintOf(widget('sankey', 0), 2), { rows: 1, cols: 2 })
  assert.deepEqual(footprintForType('graph', 2), { rows: 2, cols: 2 })

  const wide = withSizeClampedToGrid(widget('graph', 0), { columns: 2, rows: 1 })
  assert.deepEqual([wide.config.graphWidth, wide.config.graphHeight], [2, 1])

  const small = { columns: 3, rows: 2 }
  assert.deepEqual(findFirstFit({ rows: 1, cols: 2 }, [widget('recent', 1)], small), {
    row: 1,
    col: 0,
  })
  assert.equal(findFirstFit({ rows: 2, cols: 2 }, [widget('recent', 1)], small), null)
})

/*
 * Compares moves, resizes and refits of Home layouts as text. A picture goes through `read` to
 * become a layout and a grid, the function under test gives a new layout or refuses, and `picture`
 * turns the result back into text. While drawing, `picture` also asserts that widgets stay inside
 * the grid and off each other, so a broken layout fails there first. The random test at the end
 * leans on that check, as it has no expected pictures.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Random } from '../../../tests/support/random.ts'
import { allFeatures } from '../settings/features.ts'
import {
  fitLayoutToGrid,
  gridTooSmallMessage,
  layoutToDraw,
  placeWithCascade,
  resizeWithCascade,
} from './moves.ts'
import { cellsFor } from './places.ts'
import {
  defaultWidgetConfig,
  footprintOf,
  type Grid,
  type HomeWidget,
  type WidgetType,
} from './widgets.ts'

// A layout is a picture, line by line: a letter for each widget, a dot for a free cell. One of
// 1 × 2 cells is the AI activity; other large ones are graphs, as is G whatever its size.

function draw(id: string, row: number, col: number, rows: number, cols: number): HomeWidget {
  const isGraph = id === 'G' || rows > 1 || cols > 2
  const type = isGraph ? 'graph' : cols === 2 ? 'aiActivity' : 'stats'
  const config = { ...defaultWidgetConfig(type), graphHeight: rows, graphWidth: cols }
  return { id, type, gridPos: { row, col }, config }
}

/**
 * Widgets must be solid rectangles: the width comes from the first line with the letter, the
 * height from the number of lines that have it. Sorting the letters puts the layout in
 * alphabetical order, wherever the widgets stand.
 */
function read(picture: string): { layout: HomeWidget[]; grid: Grid } {
  const lines = picture.split(' ')
  const letters = [...new Set(picture.replace(/[ .]/g, ''))].sort()
  const layout = letters.map((id) => {
    const itsLines = lines.filter((line) => line.includes(id))
    const [first] = itsLines
    const width = first.lastIndexOf(id) - first.indexOf(id) + 1
    return draw(id, lines.indexOf(first), first.indexOf(id), itsLines.length, width)
  })
  return { layout, grid: { columns: lines[0].length, rows: lines.length } }
}

function picture(layout: readonly HomeWidget[], grid: Grid): string {
  const lines = Array.from({ length: grid.rows }, () => Array(grid.columns).fill('.'))
  for (const widget of layout) {
    for (const { row, col } of cellsFor(widget.gridPos, footprintOf(widget, grid.columns))) {
      // Fails for an overlap, where a letter is already there, and for a cell outside the grid,
      // where the lookup gives undefined.
      assert.equal(lines[row]?.[col], '.', `${widget.id} has a free cell`)
      lines[row][col] = widget.id
    }
  }
  return lines.map((line) => line.join('')).join(' ')
}

// The cases follow the fallbacks in turn: swap, push, displace, refuse. In "a push of two", R
// moves up to row 0, so G goes down to row 1; G is two rows high and now covers S in row 2, which
// goes on to row 3.
for (const [what, before, id, row, col, after] of [
  ['to a free cell', 'A.. ... ... ...', 'A', 2, 1, '... ... .A. ...'],
  ['to its own place', 'AB. ... ... ...', 'A', 0, 0, 'AB. ... ... ...'],
  ['a swap of neighbours', 'AB. ... ... ...', 'A', 0, 1, 'BA. ... ... ...'],
  ['a swap past a third one', 'A.. B.. C.. ...', 'A', 2, 0, 'C.. B.. A.. ...'],
  ['the one in the way finds another place', 'ABB ... ... ...', 'A', 0, 1, '.A. .BB ... ...'],
  ['a push to the side', 'BB..A .....', 'A', 0, 1, '.ABB. .....'],
  ['a push of two', 'GG. GG. S.. ..R', 'R', 0, 1, '.R. GG. GG. S..'],
  ['across, pushing down', 'AC. B.. .GG .GG', 'G', 0, 0, 'GG. GG. AC. B..'],
  ['pulled back inside', 'GG. GG. ... ...', 'G', 3, 2, '... ... .GG .GG'],
  ['refused', 'AA BC', 'B', 0, 0, null],
  ['of a widget that is gone', 'A. ..', 'X', 0, 0, null],
] as const) {
  test(`a widget moves: ${what}`, () => {
    const { layout, grid } = read(before)
    const moved = placeWithCascade(layout, id, { row, col }, grid)
    assert.equal(moved && picture(moved, grid), after)
  })
}

// In "displacing", G grows over S. Pushing S down to row 3 would send R out of the grid, so S
// looks for the nearest free cell instead: row 2, column 2 and row 3, column 1 are both two steps
// away, and the first in reading order wins.
for (const [what, before, rows, cols, after] of [
  ['into free cells', 'GG. GG. ... ...', 3, 3, 'GGG GGG GGG ...'],
  ['displacing', 'GG. GG. S.. R..', 3, 2, 'GG. GG. GGS R..'],
  ['pushing down', 'GGG ABC D.. ...', 2, 3, 'GGG GGG ABC D..'],
  ['pulled back inside', '... ... ... SGG', 1, 3, '... ... S.. GGG'],
  ['no smaller than it can be', 'GGG GGG', 0, 1, 'GG. ...'],
  ['no larger than the grid', 'GG. ...', 9, 7, 'GGG GGG'],
  ['at another place, since nothing gives way', '... GG. HH. HH.', 2, 2, 'GG. GG. HH. HH.'],
  ['refused', 'GG AB', 2, 2, null],
  ['of one without a size of its own', 'A. ..', 2, 2, null],
] as const) {
  test(`a widget gets another size: ${what}`, () => {
    const { layout, grid } = read(before)
    const resized = resizeWithCascade(
      layout,
      before.includes('G') ? 'G' : 'A',
      { rows, cols },
      grid,
    )
    assert.equal(resized && picture(resized, grid), after)
  })
}

// In "all move", A and B could stay, but then G finds no 2 × 2 place among them. Only placing all
// three anew, in reading order, makes room.
for (const [what, before, columns, rows, after] of [
  ['nothing to do', 'A.B ...', 4, 3, 'A.B. .... ....'],
  ['one moves', 'ABC D.. ... ...', 2, 4, 'AB DC .. ..'],
  ['all move', '.A. B.. .GG .GG', 2, 3, 'AB GG GG'],
  ['too small', 'ABC D.. GG. GG.', 2, 2, 'without G'],
  ['a size is cut', 'GGG ...', 2, 2, 'GG ..'],
] as const) {
  test(`Home gets another size: ${what}`, () => {
    const refit = fitLayoutToGrid(read(before).layout, { columns, rows })
    const result =
      'widgets' in refit
        ? picture(refit.widgets, { columns, rows })
        : `without ${refit.unplaced.map(({ id }) => id).join()}`
    assert.equal(result, after)
  })
}

test('widgets that are stored over each other or outside get places of their own', () => {
  const grid = { columns: 2, rows: 2 }
  // B and A share a cell, and the one stored first keeps it. A then takes the free cell beside it,
  // and G needs a row below the two of the grid.
  const stored = [draw('B', 0, 0, 1, 1), draw('A', 0, 0, 1, 1), draw('G', 7, 1, 2, 2)]
  const drawn = layoutToDraw(stored, grid)
  assert.equal(
    picture(drawn, { columns: 2, rows: 4 }),
    'BA .. GG GG'.replace('.. GG GG', 'GG GG ..'),
  )
  assert.equal(layoutToDraw(drawn.slice(0, 2), grid)[1].id, 'A')
})

// Widgets of one type are counted together, and a single one goes by its title alone.
test('the message names what has to go, and what is hidden', () => {
  const widgets = (['recent', 'recent', 'favorites'] as WidgetType[]).map((type, n) => ({
    ...draw(String(n), 0, 0, 1, 1),
    type,
  }))
  const features = { ...allFeatures(true), favoritesRatings: false }
  assert.equal(
    gridTooSmallMessage(widgets, { columns: 2, rows: 3 }, features),
    "Home can't fit all of its widgets in 2 columns × 3 rows. To use this size, remove these widgets from Home first: 2 Recent widgets, Favorites (hidden while Favorites & ratings is off).",
  )
  assert.match(
    gridTooSmallMessage(widgets.slice(0, 1), { columns: 2, rows: 2 }, features),
    /remove this widget from Home first: Recent\.$/,
  )
})

test('whatever is moved or resized, every widget keeps cells of its own', () => {
  const random = new Random(7)
  const below = (end: number) => Math.floor(random.next() * end)
  const { layout: first, grid } = read('GGA. GGBB CDEE HHH. HHH. .F..')
  let layout = first
  for (let step = 0; step < 3000; step++) {
    const { id } = random.pick(layout)
    const [row, col] = [below(grid.rows), below(grid.columns)]
    // A wanted size can be 0 here, which the resize has to raise to the smallest one allowed.
    const next = random.chance(0.7)
      ? placeWithCascade(layout, id, { row, col }, grid)
      : resizeWithCascade(layout, id, { rows: row, cols: col }, grid)
    // A refusal is a valid answer, and the next step goes on from the same layout.
    if (!next) continue
    // Called for its assertions; the text isn't needed.
    picture(next, grid)
    assert.deepEqual(next.map((widget) => widget.id).join(''), 'ABCDEFGH')
    layout = next
  }
})

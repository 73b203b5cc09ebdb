import { useState } from 'react'
import { fitLayoutToGrid, gridTooSmallMessage } from '../../../../shared/home/moves.ts'
import {
  GRID_COLS_MAX,
  GRID_COLS_MIN,
  GRID_ROWS_MAX,
  GRID_ROWS_MIN,
  type Grid,
} from '../../../../shared/home/widgets.ts'
import { FieldError } from '../../../foundation/controls/FieldError.tsx'
import { LimitInput } from '../../../foundation/controls/LimitInput.tsx'
import { SettingRow } from '../../../foundation/settings/SettingRow.tsx'
import { useSettingChange } from '../../../foundation/settings/useSettingChange.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'

/** The size of Home. A smaller one moves its widgets, or says which of them have to go first. */
export function HomeGridRow() {
  const { homeGridColumns, homeGridRows } = useSettings().settings
  const change = useSettingChange()
  const [problem, setProblem] = useState('')

  async function resize(size: Partial<Grid>) {
    let isRefused = false
    await change(({ homeGridColumns, homeGridRows, homeWidgets, features }) => {
      const grid = { columns: homeGridColumns, rows: homeGridRows, ...size }
      const refit = fitLayoutToGrid(homeWidgets, grid)
      isRefused = 'unplaced' in refit
      if ('unplaced' in refit) {
        setProblem(gridTooSmallMessage(refit.unplaced, grid, features))
        return {}
      }
      setProblem('')
      return {
        homeGridColumns: grid.columns,
        homeGridRows: grid.rows,
        homeWidgets: refit.widgets,
      }
    })
    return !isRefused
  }

  return (
    <SettingRow
      id="home-grid"
      control={
        <div className="flex items-center gap-2">
          <label htmlFor="home-columns">Columns</label>
          <LimitInput
            id="home-columns"
            value={homeGridColumns}
            min={GRID_COLS_MIN}
            max={GRID_COLS_MAX}
            onCommit={(columns) => resize({ columns })}
            className="w-14"
          />
          <label htmlFor="home-rows" className="ml-1">
            Rows
          </label>
          <LimitInput
            id="home-rows"
            value={homeGridRows}
            min={GRID_ROWS_MIN}
            max={GRID_ROWS_MAX}
            onCommit={(rows) => resize({ rows })}
            className="w-14"
          />
        </div>
      }
    >
      <FieldError className="mt-2">{problem}</FieldError>
    </SettingRow>
  )
}

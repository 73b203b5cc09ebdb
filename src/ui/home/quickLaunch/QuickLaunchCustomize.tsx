/*
 * Renders the settings of one Quick Launch widget: the size of its grid, a list of tiles to check
 * and reorder, and a reset. The layout comes from useQuickLaunch, the functions of tileLayout work
 * out a new one, and edit stores it. Edits are functions of the latest layout, so one that closely
 * follows another builds on it instead of undoing it. There is no separate step to save.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import {
  QUICK_LAUNCH_COLS_MAX,
  QUICK_LAUNCH_COLS_MIN,
  QUICK_LAUNCH_ROWS_MAX,
  QUICK_LAUNCH_ROWS_MIN,
} from '../../../shared/home/quickLaunch.ts'
import { announce } from '../../foundation/announce.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { Checkbox } from '../../foundation/controls/Checkbox.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { SizeStepper } from '../../foundation/controls/SizeStepper.tsx'
import { OptionGroup } from '../options/OptionGroup.tsx'
import { availableTiles, shownTiles, withTileMoved, withTileShown } from './tileLayout.ts'
import { TILES } from './tiles.ts'
import { useQuickLaunch } from './useQuickLaunch.ts'

/** Which tiles a widget has, in which order, and how they stand. */
export function QuickLaunchCustomize({ widgetId }: { widgetId: string }) {
  const { layout, isDefault, isAvailable, edit, reset } = useQuickLaunch(widgetId)
  // wanted has the checked tiles that are available, shown those of them that fit. In a grid of 2
  // by 2 with 5 wanted, the status reads "Showing 4 of 5 tiles." and the hint about adding a row
  // or column follows.
  const { wanted, shown } = shownTiles(layout, isAvailable)
  // Unchecked tiles are in this list too, or they couldn't be turned on again. Tiles of
  // switched-off features are left out, so the positions and the disabled arrows at both ends
  // count available tiles, as withTileMoved does.
  const tiles = availableTiles(layout, isAvailable)

  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-col gap-1">
        <SizeStepper
          id={`${widgetId}-columns`}
          label="Columns"
          noun="columns"
          value={layout.columns}
          min={QUICK_LAUNCH_COLS_MIN}
          max={QUICK_LAUNCH_COLS_MAX}
          onChange={(columns) => edit((latest) => ({ ...latest, columns }))}
        />
        <SizeStepper
          id={`${widgetId}-rows`}
          label="Rows"
          noun="rows"
          value={layout.rows}
          min={QUICK_LAUNCH_ROWS_MIN}
          max={QUICK_LAUNCH_ROWS_MAX}
          onChange={(rows) => edit((latest) => ({ ...latest, rows }))}
        />
        <p role="status" className="text-caption text-text-3">
          Showing {shown.length} of {wanted.length} tiles.
          {wanted.length > shown.length && ' Add a row or column to show more.'}
        </p>
      </div>
      <OptionGroup title="Tiles to show, in order">
        <ul>
          {tiles.map(({ id, show }, index) => {
            const { label, icon: Icon } = TILES[id]
            // Takes the step and returns the click handler. The new position is announced once the
            // edit has resolved: the third of 9 tiles has index 2, so moved up it gives 2 + 1 - 1,
            // "2 of 9". isAvailable must be the one that filtered this list, or the tile could
            // change places with one that isn't in it.
            const move = (step: -1 | 1) => () =>
              edit((latest) => withTileMoved(latest, id, step, isAvailable)).then(() =>
                announce(`${index + 1 + step} of ${tiles.length}`),
              )
            return (
              <li key={id} className="flex h-7 items-center gap-2">
                {/* biome-ignore lint/a11y/noLabelWithoutControl: the check box in it is the control */}
                <label className="flex min-w-0 flex-1 items-center gap-2">
                  <Checkbox
                    aria-label={`Show ${label}`}
                    checked={show}
                    onCheckedChange={(next) => edit((latest) => withTileShown(latest, id, next))}
                  />
                  <Icon aria-hidden className="text-text-2" />
                  <span dir="auto" className="truncate">
                    {label}
                  </span>
                </label>
                <span className="flex">
                  <IconButton
                    data-moves-row
                    label={`Move ${label} up`}
                    hint="Move up"
                    size="icon-row"
                    disabled={index === 0}
                    onClick={move(-1)}
                  >
                    <ArrowUp aria-hidden className="size-3.5" />
                  </IconButton>
                  <IconButton
                    data-moves-row
                    label={`Move ${label} down`}
                    hint="Move down"
                    size="icon-row"
                    disabled={index === tiles.length - 1}
                    onClick={move(1)}
                  >
                    <ArrowDown aria-hidden className="size-3.5" />
                  </IconButton>
                </span>
              </li>
            )
          })}
        </ul>
      </OptionGroup>
      <Button
        variant="outline"
        size="row"
        disabled={isDefault}
        onClick={reset}
        className="self-start"
      >
        Reset
      </Button>
    </div>
  )
}

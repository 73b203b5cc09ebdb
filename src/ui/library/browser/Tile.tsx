/*
 * Frames one entry as a card that can be clicked, and draws the checkbox that shares a cell with
 * the entry's icon. The tile takes part in keyboard movement through useRovingRow and hands the
 * resulting tabIndex to the controls inside it. Clicks that isForControl claims for a control
 * never reach the tile's own handlers.
 */
import type { ComponentProps } from 'react'
import { Card } from '../../foundation/controls/Card.tsx'
import { Checkbox } from '../../foundation/controls/Checkbox.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { isForControl } from '../../foundation/controls/isForControl.ts'
import { RowControls } from '../../foundation/controls/rowControls.ts'
import type { Icon } from '../../foundation/Icon.ts'
import { QUIET_CHECKBOX, UNTIL_CHECKBOX } from '../../foundation/table/quiet.ts'
import { useRovingRow } from '../../foundation/table/RovingRows.tsx'

interface TileProps extends ComponentProps<'div'> {
  /** Unique in its list. */
  rowKey: string
  name: string
  selected: boolean
  /** The detail pane shows it. */
  paneActive?: boolean
}

/** The frame of a tile in `RovingRows`. What it isn't asked for goes to its element. */
export function Tile({
  rowKey,
  name,
  selected,
  paneActive = false,
  onClick,
  onDoubleClick,
  className,
  children,
  ...props
}: TileProps) {
  // These properties are spread after the fixed ones and before the caller's, so a caller's
  // property of the same name wins. The click handlers and className are taken out of the rest and
  // can't be replaced that way.
  const roving = useRovingRow(rowKey)
  return (
    <Card
      role="group"
      aria-label={name}
      data-pane-active={paneActive || undefined}
      className={cn(
        'group/entry flex min-w-0 text-text-2',
        onClick && 'cursor-pointer hover:border-control',
        selected && 'border-accent/50 bg-tint',
        paneActive && 'chosen-outline border-accent ring-[0.5px] ring-accent hover:border-accent',
        className,
      )}
      onClick={(event) => isForControl(event) || onClick?.(event)}
      onDoubleClick={(event) => isForControl(event) || onDoubleClick?.(event)}
      {...roving}
      {...props}
    >
      <RowControls value={roving.tabIndex}>{children}</RowControls>
    </Card>
  )
}

interface TileCheckboxProps {
  /** Stands there until the box is of use. */
  icon: Icon
  name: string
  selected: boolean
  onToggleSelect: () => void
}

/**
 * Icon and checkbox are both put into grid cell 1/1, so that one can give way to the other without
 * moving the layout. The icon is renamed because JSX takes a lowercase tag for an HTML element.
 */
export function TileCheckbox({ icon: Icon, name, selected, onToggleSelect }: TileCheckboxProps) {
  return (
    <span className="grid place-items-center *:[grid-area:1/1]">
      <Icon aria-hidden className={UNTIL_CHECKBOX} />
      <Checkbox
        data-ticks-row
        aria-label={`Select ${name}`}
        checked={selected}
        onCheckedChange={onToggleSelect}
        className={QUIET_CHECKBOX}
      />
    </span>
  )
}
